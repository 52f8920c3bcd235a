/*
 * Finds the captions of a document and says what is odd about them. Paragraphs are collected with
 * their neighbours, and each is then tried as a caption, first by its counting field and then by a
 * typed label and number. Labels decide what counts as a caption, so callers get them from
 * readLabels or requireLabels, or bring their own. Duplicates can be marked only after the whole
 * scan, and the warnings about gaps work on the finished records.
 */
import {
  childrenOf,
  type InlineNode,
  inlineText,
  type ParagraphBlock,
  paragraphStyleId,
  paragraphText,
  parseSeqInstruction,
  type WordBlock,
  type WordDocument,
  type WordStyle,
  walkInlineNodes,
} from '@/word/model'
import { refusal } from '../errors'
import { sensitiveBlockIds } from '../reading/sensitive-blocks'
import { resolveSection, type SectionSelector } from '../sections'
import { inlineSegmentMap } from './inline-segments'

/**
 * wrongStyle needs a caption style in the document and is not reported without one. plainNumber
 * marks a typed number, and duplicateNumber a label and number that occur more than once in the
 * scanned part.
 */
export type CaptionIssue = 'wrongStyle' | 'plainNumber' | 'duplicateNumber'

/** A caption of a figure or table. Its number is a field that counts ("sequence"), or was typed. */
export interface CaptionRecord {
  readonly paragraph: ParagraphBlock
  readonly blockId: string
  readonly label: string
  readonly kind: 'sequence' | 'plainText'
  readonly authoredNumber: string
  readonly currentNumber: string
  /**
   * Offsets into the paragraph's text, the end not included: in "Figure 3: Map" the number runs
   * from 7 to 8.
   */
  readonly numberStart: number
  readonly numberEnd: number
  /** What follows the number. */
  readonly text: string
  readonly styleId?: string
  readonly bookmark?: string
  readonly issues: readonly CaptionIssue[]
}

/** What stands between a caption's number and its text. */
const SEPARATOR = /^\s*(?:[:：.．。–—-]\s*|\t\s*|$)/
/** "3.2" and "1-4" count chapters too, which typed captions don't. */
export const CONTINUED_NUMBER = /^[.\-\u2010-\u2015]\d/

/**
 * A label is free text and goes into a pattern, where "Fig." would otherwise match "Figs" too.
 */
const escaped = (text: string) => text.replace(/[.*+?^${}()|[\]\\]/g, '\\$&')

/** A label, white space and a number, as a pattern. */
export const labelledNumber = (label: string, number = '\\d+') => `${escaped(label)}[ \\u00a0]+(${number})`

/**
 * Either the id or the name may say "caption", in any case. A style without a type counts as a
 * paragraph style, and the first match in the document's order wins.
 */
export function captionStyle({ styles }: Pick<WordDocument, 'styles'>): WordStyle | undefined {
  const isCaption = (text: string) => text.toLowerCase() === 'caption'
  return styles.find(
    ({ id, name, type }) => (type ?? 'paragraph') === 'paragraph' && (isCaption(id) || isCaption(name)),
  )
}

/** The counters that the document's captions use, by first use. */
export function sequenceLabels({ blocks }: Pick<WordDocument, 'blocks'>): string[] {
  // A set keeps the order of insertion, which gives the labels by first use without repeats.
  const labels = new Set<string>()
  walkInlineNodes(blocks, (node, paragraph) => {
    const sequence =
      node.type === 'field' && !paragraph.generatedList ? parseSeqInstruction(node.instruction) : undefined
    if (sequence) labels.add(sequence.identifier)
  })
  return [...labels]
}

/** The labels that were asked for, else those that the document counts. */
export const readLabels = (document: WordDocument, labels: readonly string[] | undefined): readonly string[] =>
  labels?.length ? [...new Set(labels)] : sequenceLabels(document)

/**
 * For callers that can't go on without a label. An empty list counts as none given, and the
 * refusal comes only if the document has no counter either.
 */
export function requireLabels(document: WordDocument, labels: readonly string[] | undefined): readonly string[] {
  const found = readLabels(document, labels)
  if (found.length > 0) return found
  const message = 'The document has no SEQ counter to infer caption labels from; pass `labels` explicitly.'
  throw refusal('LabelUnknown', message)
}

export interface ScannedParagraph {
  readonly paragraph: ParagraphBlock
  readonly previous?: WordBlock
  readonly next?: WordBlock
}

/** Paragraphs in reading order with their neighbours, without protected ones and those that fields generate. */
export function scannedParagraphs(document: WordDocument, within?: SectionSelector): ScannedParagraph[] {
  const found: ScannedParagraph[] = []
  const visit = (blocks: readonly WordBlock[]) => {
    for (const [index, block] of blocks.entries()) {
      // Cells are visited as lists of their own, so a paragraph's neighbours are those in the same
      // cell; the first one in a cell doesn't see what stands before the table.
      if (block.type === 'table') for (const row of block.rows) for (const cell of row.cells) visit(cell.blocks)
      if (block.type !== 'paragraph' || block.generatedList || hidden.has(block.id)) continue
      // Neighbours come from the unfiltered list, so a table or a skipped paragraph can be one.
      const [previous, next] = [blocks[index - 1], blocks[index + 1]]
      found.push({ paragraph: block, ...(previous && { previous }), ...(next && { next }) })
    }
  }
  // Has to be set before the first visit, which reads it from the enclosing scope.
  const hidden = sensitiveBlockIds(document)
  const section = within && resolveSection(document, within)
  visit(section ? document.blocks.slice(section.start, section.end) : document.blocks)
  return found
}

/**
 * Looks into nested nodes too, so a picture inside another inline node is found.
 */
const holdsPicture = (nodes: readonly InlineNode[]): boolean =>
  nodes.some(
    (node) =>
      node.type === 'inlinePicture' ||
      node.type === 'inlineDrawing' ||
      node.type === 'inlineShape' ||
      holdsPicture(childrenOf(node) ?? []),
  )

const canBeCaptioned = (block: WordBlock | undefined) =>
  block?.type === 'table' || (block?.type === 'paragraph' && holdsPicture(block.children))

type Scanned = Omit<CaptionRecord, 'issues'> & { readonly issues: CaptionIssue[] }

function captionOf(
  { paragraph, previous, next }: ScannedParagraph,
  labels: readonly string[],
  styleId: string | undefined,
): Scanned | undefined {
  const text = paragraphText(paragraph)
  const isStyled = styleId !== undefined && paragraphStyleId(paragraph) === styleId
  // Made anew for every caption, because duplicateNumber is pushed into the issues later; a shared
  // array would mark other captions as well.
  const wrongStyle: CaptionIssue[] = isStyled || styleId === undefined ? [] : ['wrongStyle']
  const own = { paragraph, blockId: paragraph.id, ...(paragraph.styleId && { styleId: paragraph.styleId }) }
  const { fields, bookmarks } = inlineSegmentMap(paragraph)
  for (const { node, start, end } of fields) {
    const identifier = parseSeqInstruction(node.instruction)?.identifier
    // The words before the field are the label that a reader sees. If "Table 4" is counted by the
    // "Figure" counter, it is found when either label is asked for, and is recorded as "Table".
    const shown = text.slice(0, start).trim()
    // Some tables are counted with the figures.
    if (identifier === undefined || !(labels.includes(identifier) || labels.includes(shown))) continue
    const number = inlineText(node.children)
    // The bookmark has to enclose the whole field; one that covers just part of it doesn't count.
    const bookmark = bookmarks.find((one) => one.start <= start && one.end >= end)?.name
    return {
      ...own,
      label: shown || identifier,
      kind: 'sequence',
      authoredNumber: number,
      currentNumber: number,
      numberStart: start,
      numberEnd: end,
      text: text.slice(end).replace(SEPARATOR, '').trim(),
      ...(bookmark !== undefined && { bookmark }),
      issues: wrongStyle,
    }
  }
  // Typed words like "Figure 2" also open ordinary sentences. Without the caption style, a
  // paragraph has to stand next to a table or a picture to be considered.
  if (!isStyled && !canBeCaptioned(previous) && !canBeCaptioned(next)) return undefined
  for (const label of labels) {
    // "Figure 12. Plan" matches up to 9, so the number runs from 7 to 9, the rest is ". Plan" and
    // the text becomes "Plan".
    const match = new RegExp(`^\\s*${labelledNumber(label)}`).exec(text)
    if (!match) continue
    const numberEnd = match[0].length
    const rest = text.slice(numberEnd)
    // "Figure 3.2 Flow" is left out, as its number goes on after the 3. "Figure 3 shows the plan"
    // has no separator after the number and passes only in the caption style.
    if (CONTINUED_NUMBER.test(rest) || !(isStyled || SEPARATOR.test(rest))) continue
    return {
      ...own,
      label,
      kind: 'plainText',
      authoredNumber: match[1]!,
      currentNumber: match[1]!,
      numberStart: numberEnd - match[1]!.length,
      numberEnd,
      text: rest.replace(SEPARATOR, '').trim(),
      issues: ['plainNumber', ...wrongStyle],
    }
  }
  return undefined
}

export function scanCaptions(
  document: WordDocument,
  labels: readonly string[],
  within?: SectionSelector,
): readonly CaptionRecord[] {
  const styleId = captionStyle(document)?.id
  const captions = scannedParagraphs(document, within).flatMap((one) => captionOf(one, labels, styleId) ?? [])
  // The label is part of the key, so "Figure 2" and "Table 2" are no duplicates.
  const keyOf = ({ label, authoredNumber }: Scanned) => `${label} ${authoredNumber}`
  const counts = new Map<string, number>()
  for (const caption of captions) counts.set(keyOf(caption), (counts.get(keyOf(caption)) ?? 0) + 1)
  for (const caption of captions) if (counts.get(keyOf(caption))! > 1) caption.issues.push('duplicateNumber')
  return captions
}

/** What is odd about the numbers, label by label. */
export function captionNumberWarnings(captions: readonly CaptionRecord[]): string[] {
  const byLabel = new Map<string, number[]>()
  for (const { label, authoredNumber } of captions) {
    const number = Number.parseInt(authoredNumber, 10)
    // Numbers that don't begin with digits, such as roman ones, are left out of the check.
    if (Number.isInteger(number)) byLabel.set(label, [...(byLabel.get(label) ?? []), number])
  }
  return [...byLabel].flatMap(([label, numbers]) => {
    const distinct = [...new Set(numbers)].sort((a, b) => a - b)
    const gaps: number[] = []
    // The first number has no predecessor and makes no gap, so a part that begins at 3 is fine.
    // For 1, 2 and 5 the gaps are 3 and 4.
    for (const [index, number] of distinct.entries()) {
      // A stray year among the numbers would otherwise make thousands of gaps.
      for (let missing = (distinct[index - 1] ?? number) + 1; missing < number && gaps.length < 6; missing++) {
        gaps.push(missing)
      }
    }
    // Six gaps are collected but five are named; the sixth only tells that there are more. The
    // numbers 1 and 2019 give "2, 3, 4, 5, 6…".
    const named = gaps.slice(0, 5).join(', ') + (gaps.length > 5 ? '…' : '')
    return [
      ...(gaps.length > 0
        ? [`numberGap: ${label} ${named} missing in source; later captions renumber unless numbering is "preserve".`]
        : []),
      ...(distinct.length < numbers.length ? [`duplicateNumber: ${label} has repeated authored numbers.`] : []),
    ]
  })
}
