/*
 * Searches a presentation for things that hinder reading and for words from a list of common
 * misspellings, and turns the fixes into editor actions. deckIssues runs an accessibility pass and
 * a spelling pass over the same model and sorts their results by slide. Both passes skip hidden
 * and inherited elements and read paragraphs through textsOf, which also says where each one
 * stands. fixingActions has to get the deck in which the fixes were found, because text
 * replacements hold offsets into its paragraphs.
 */
import {
  type EditorAction,
  isElementHidden,
  isInheritedProjection,
  paragraphText,
  type PptxDocument,
  type PptxElement,
  type PptxParagraph,
  type PptxRun,
  type PptxSlide,
  slideTitle,
} from '../../model'
import type { TextHit } from '../../session'
import { replacingActions, type TextReplacement } from '../find'
import { MISSPELLINGS } from './misspellings'

/** What each rule looks at, and how much a breach of it matters. */
export const DECK_RULES = {
  missingTitle: ['accessibility', 'warning'],
  missingAltText: ['accessibility', 'error'],
  tableHeader: ['accessibility', 'warning'],
  unnamedLink: ['accessibility', 'warning'],
  linkText: ['accessibility', 'info'],
  duplicateTitle: ['accessibility', 'info'],
  misspelling: ['spelling', 'warning'],
  proofingMark: ['spelling', 'warning'],
} as const

export type DeckIssueRule = keyof typeof DECK_RULES

/** Something that keeps people from reading a slide, or a word that looks wrong. */
export interface DeckIssue {
  readonly rule: DeckIssueRule
  readonly slideId: string
  readonly elementIds: readonly string[]
  /** What the sentence about it names. */
  readonly values?: Readonly<Record<string, string>>
  readonly fix?: readonly DeckFix[]
}

/** Replacements become actions together, since each moves what stands behind it. */
export type DeckFix = EditorAction | TextReplacement

/**
 * Relies on by being a field of replacements only; an action with a field of that name would be
 * taken for one.
 */
const isReplacement = (fix: DeckFix): fix is TextReplacement => 'by' in fix

export function fixingActions(deck: PptxDocument, fixes: readonly DeckFix[]): readonly EditorAction[] {
  const actions = fixes.filter((fix): fix is EditorAction => !isReplacement(fix))
  return [...actions, ...replacingActions(deck, fixes.filter(isReplacement))]
}

const VISUAL: ReadonlySet<PptxElement['type']> = new Set(['image', 'media', 'chart', 'diagram', 'object'])
/** Links that say nothing about where they lead. */
const VAGUE = /^(?:https?:\/\/\S+|www\.\S+|(?:click )?here|(?:read |learn )?more|link|this|这里|点击这里|此处|更多)$/i

const isBlank = (text: string | undefined) => !text?.trim()
const isNamed = ({ title, description, decorative }: PptxElement) =>
  decorative === true || !isBlank(title) || !isBlank(description)

/**
 * In notes there is no elementId, and row and column are set for table cells only. An issue in the
 * notes therefore names no element and gets no fix.
 */
interface Place extends Pick<TextHit, 'row' | 'column'> {
  readonly elementId?: string
}

/** Every paragraph of a slide, its notes last. */
function textsOf({ elements, notes = [] }: PptxSlide): readonly (readonly [PptxParagraph, number, Place])[] {
  const own = elements.filter((element) => !isInheritedProjection(element) && !isElementHidden(element))
  const inside = own.flatMap((element) => {
    const elementId = element.id
    if (element.type === 'text')
      return element.paragraphs.map((paragraph, index) => [paragraph, index, { elementId }] as const)
    if (element.type !== 'table') return []
    return element.rows.flatMap(({ cells }, row) =>
      cells.flatMap((cell, column) =>
        cell.text.map((paragraph, index) => [paragraph, index, { elementId, row, column }] as const),
      ),
    )
  })
  return [...inside, ...notes.map((paragraph, index) => [paragraph, index, {}] as const)]
}

function accessibilityIssues({ slides }: PptxDocument): DeckIssue[] {
  const issues: DeckIssue[] = []
  const titles = new Map<string, string[]>()
  for (const slide of slides) {
    const slideId = slide.id
    const own = slide.elements.filter((element) => !isInheritedProjection(element) && !isElementHidden(element))
    const title = slideTitle(slide)
    // Titles are gathered in lower case, so Plan and PLAN count as the same. A slide with no
    // elements of its own isn't blamed for lacking a title.
    if (title) titles.set(title.toLowerCase(), [...(titles.get(title.toLowerCase()) ?? []), slideId])
    else if (own.length > 0) issues.push({ rule: 'missingTitle', slideId, elementIds: [] })
    for (const element of own) {
      const place = { slideId, elementIds: [element.id] }
      if (VISUAL.has(element.type) && !isNamed(element)) issues.push({ rule: 'missingAltText', ...place })
      if (element.type === 'table' && element.rows.length > 1 && !element.firstRow) {
        const fix = [{ type: 'updateTableStyle', slideId, elementId: element.id, firstRow: true } as const]
        issues.push({ rule: 'tableHeader', ...place, fix })
      }
      // A linked text box with words in it is named by them, so it needs no title or description.
      const hasText = element.type === 'text' && element.paragraphs.some((one) => !isBlank(paragraphText(one)))
      if (element.hyperlink && !isNamed(element) && !hasText) issues.push({ rule: 'unnamedLink', ...place })
    }
    for (const [{ runs }, , { elementId }] of textsOf(slide)) {
      for (const { text, hyperlink } of runs) {
        if (!hyperlink || !(isBlank(text) || VAGUE.test(text.trim()))) continue
        const elementIds = elementId === undefined ? [] : [elementId]
        // For a link without visible text the message quotes its target instead of nothing.
        issues.push({ rule: 'linkText', slideId, elementIds, values: { text: text.trim() || hyperlink } })
      }
    }
  }
  for (const [, ids] of titles) {
    if (ids.length > 1)
      issues.push(...ids.map((slideId) => ({ rule: 'duplicateTitle', slideId, elementIds: [] }) as const))
  }
  return issues
}

/**
 * Capitals throughout are tried first, since such a word also begins with a capital: TEH gives
 * THE, Teh gives The, teh gives the.
 */
const asWritten = (word: string, right: string) =>
  word === word.toUpperCase() ? right.toUpperCase() : word[0] === word[0]!.toUpperCase() ? right[0]!.toUpperCase() + right.slice(1) : right // prettier-ignore

function spellingIssues(deck: PptxDocument): DeckIssue[] {
  return deck.slides.flatMap((slide) => {
    const slideId = slide.id
    /** What mends a word, wherever it stands in an element. */
    const fixesOf = new Map<string, DeckFix[]>()
    return textsOf(slide).flatMap(([paragraph, paragraphIndex, place]) => {
      const text = paragraphText(paragraph)
      const { elementId } = place
      const elementIds = elementId === undefined ? [] : [elementId]
      const issues: DeckIssue[] = []
      // Matches are counted within a run, replacements within the paragraph. After a run of 4
      // letters, a word at index 2 of the next run starts at 6.
      let runStart = 0
      const check = (run: PptxRun) => {
        const words = Array.from(run.text.matchAll(/[\p{L}’']+/gu))
        const wrong = words.filter(([word]) => MISSPELLINGS.has(word.toLowerCase()))
        for (const { 0: word, index } of wrong) {
          const key = `${elementId} ${word.toLowerCase()}`
          const known = fixesOf.get(key)
          const fix = known ?? []
          const suggestion = asWritten(word, MISSPELLINGS.get(word.toLowerCase())!)
          const start = runStart + index
          const end = start + word.length
          if (elementId !== undefined) {
            fix.push({ ...place, slideId, elementId, paragraphIndex, start, end, text, by: suggestion })
          }
          // A repeated word has just added its place to the array that the first issue holds, so
          // one issue mends all of them in that element.
          if (known) continue
          fixesOf.set(key, fix)
          const values = { word, suggestion }
          issues.push({ rule: 'misspelling', slideId, elementIds, values, ...(elementId !== undefined && { fix }) })
        }
        // A mark from the file is reported only where the list explains nothing in this run.
        if (run.proofingError && wrong.length === 0 && !isBlank(run.text)) {
          issues.push({ rule: 'proofingMark', slideId, elementIds, values: { text: run.text.trim().slice(0, 80) } })
        }
      }
      for (const run of paragraph.runs) {
        if (!run.noProof) check(run)
        // Runs exempt from proofing still take up room, so the offset moves on for them, too.
        runStart += run.text.length
      }
      return issues
    })
  })
}

/** In the order of the slides. */
export function deckIssues(deck: PptxDocument): readonly DeckIssue[] {
  const places = new Map(deck.slides.map(({ id }, index) => [id, index]))
  const issues = [...accessibilityIssues(deck), ...spellingIssues(deck)]
  // The sort is stable: on one slide, accessibility issues stay before spelling ones. Duplicate
  // titles, which were added after all slides, get back to their slides here.
  return issues.toSorted((a, b) => places.get(a.slideId)! - places.get(b.slideId)!)
}
