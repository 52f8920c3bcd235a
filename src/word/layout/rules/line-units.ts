import { splitGraphemes } from '@/text/scripts'
import {
  childrenOf,
  type InlineNode,
  type ParagraphBlock,
  type RevisionNode,
  revisionChildrenForView,
  type TextNode,
} from '@/word/model'

const CJK =
  /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Hangul}\p{Script=Bopomofo}\u2014\u2026\u3001-\u303f\uff01-\uff65]/u
const OPENS = /[\p{Ps}\p{Pi}+$£¥€№±]$/u
const CLOSES = /^[\p{Pe}\p{Pf}、。，．！？：；・ー…,.!?:;%％/]/u
/** A long dash is one mark. */
const STAY_TOGETHER = /^——$/
const NO_BREAK = /[\u00a0\u2011\u202f\u2060\ufeff]/

/** The units between which a line may break. Closing marks stay with what stands before them, opening ones with what follows. */
export function segmentCjkText(text: string): string[] {
  return text
    .split(/( +|[\t\n\r]+)/)
    .filter(Boolean)
    .flatMap((piece) => (CJK.test(piece) ? cjkUnits(piece) : [piece]))
}

function cjkUnits(piece: string): string[] {
  const units: string[] = []
  let before = ''
  for (const cluster of splitGraphemes(piece)) {
    const breaks =
      before !== '' &&
      (CJK.test(before) || CJK.test(cluster)) &&
      !OPENS.test(before) &&
      !CLOSES.test(cluster) &&
      !NO_BREAK.test(before + cluster) &&
      !STAY_TOGETHER.test(before + cluster)
    if (breaks || units.length === 0) units.push(cluster)
    else units[units.length - 1] += cluster
    before = cluster
  }
  return units
}

/** Characters that have a say of their own in where lines end. */
export const BREAK_SENSITIVE = /[\t\n\r\u00a0\u00ad\u200b\u2011\u2060\ufeff\ufffc\p{Bidi_Control}]/u
export const IDEOGRAPH = /\p{Unified_Ideograph}/u
export const LATIN_HYPHEN = /[A-Za-z0-9][-\u2010\u2013][A-Za-z0-9]/

/** The texts of a paragraph that holds nothing else, bookmarks aside. */
export function plainTextRuns(children: readonly InlineNode[]): TextNode[] | undefined {
  const runs: TextNode[] = []
  for (const node of children) {
    const inner = node.type === 'bookmark' ? plainTextRuns(node.children) : node.type === 'text' ? [node] : undefined
    if (!inner) return undefined
    runs.push(...inner)
  }
  return runs
}

type ShownChildren = (revision: RevisionNode) => readonly InlineNode[]

/** The same through a single bookmark, and one tracked insertion around all of it. */
export function soleTextRuns(children: readonly InlineNode[], shown: ShownChildren): TextNode[] | undefined {
  let list = children
  let isInserted = false
  while (list.length === 1) {
    const [only] = list as readonly [InlineNode]
    if (only.type === 'text') return [only]
    if (only.type === 'bookmark') list = only.children
    else if (only.type === 'revision' && only.changeType === 'insert' && !only.move && !isInserted) {
      isInserted = true
      list = shown(only)
    } else return undefined
  }
  return list.length === 0 ? undefined : plainTextRuns(list)
}

/** The texts of a paragraph that is one tracked insertion of ideographs and hyphenated Latin. */
export function insertedRevisionText(children: readonly InlineNode[], shown: ShownChildren): TextNode[] | undefined {
  let list = children
  while (list.length === 1 && list[0]!.type === 'bookmark') list = childrenOf(list[0]!)!
  const [only] = list
  if (list.length !== 1 || only?.type !== 'revision' || only.changeType !== 'insert' || only.move) return undefined
  const runs = plainTextRuns(shown(only))
  const text = joined(runs)
  return IDEOGRAPH.test(text) && LATIN_HYPHEN.test(text) ? runs : undefined
}

export const joined = (runs: readonly TextNode[] | undefined): string => (runs ?? []).map(({ text }) => text).join('')

export const isHyphenatedPlainParagraph = ({ numbering, children }: ParagraphBlock): boolean =>
  !numbering &&
  children.every(({ type }) => type === 'text') &&
  children.some((node) => node.type === 'text' && /[-\u2010\u2013]/.test(node.text))

export const isSpacedIdeographText = (text: string): boolean =>
  IDEOGRAPH.test(text) && /[^ ] +[^ ]/.test(text) && !BREAK_SENSITIVE.test(text)

/** Whether lines of this paragraph rather end at spaces and hyphens than between any two ideographs. */
export function prefersWordBreaks(paragraph: ParagraphBlock, view: string): boolean {
  const { generatedList, markRevision, propertyRevision, numbering, children } = paragraph
  if (generatedList || markRevision || propertyRevision) return false
  if (isHyphenatedPlainParagraph(paragraph)) return true
  const shown = (revision: RevisionNode) => revisionChildrenForView(revision, view)
  if (!numbering && insertedRevisionText(children, shown)) return true
  return isSpacedIdeographText(joined(plainTextRuns(children)))
}

export const isLatinWords = (text: string): boolean => /^[A-Za-z]+(?: +[A-Za-z]+)*$/.test(text.trim())
