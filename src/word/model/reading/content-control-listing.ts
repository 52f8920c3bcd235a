import { promptOfField } from '../fields/instruction'
import type { ContentControl } from '../records/annotation'
import type { ParagraphBlock, WordBlock } from '../records/block'
import { childrenOf, type FieldNode, type InlineNode, isDeletion, isFormList, isFormText } from '../records/inline'
import type { WordDocument } from '../records/document'
import type { TextRange, WordPosition, WordSelection } from '../records/position'
import { hasLockedContents } from '../review/content-control-guard'
import { controlsWithin } from '../structure'
import { blockOfLine, controlsOfLines, plainRunsText, type SideLine, sideTextsWith } from '../text/side-text'
import { inlineOffsetOf } from '../text/span'
import { blockPlainText, inlineLength, inlineNodeLength, inlineText, isEmptyInlines } from '../text/text'
import {
  findBlock,
  findInlineNode,
  findParagraph,
  paragraphsOf,
  walkBlocks,
  walkInlineNodes,
  walkNodes,
} from '../text/walk'

/** A control as hosts and panels see it. */
export type ListedContentControl = Omit<ContentControl, 'importedShowingPlaceholder'> & {
  /** Present where a placeholder exists. */
  readonly showingPlaceholder?: boolean
}

export function publicContentControl(document: WordDocument, control: ContentControl): ListedContentControl {
  const { importedShowingPlaceholder: wasShowing, ...listed } = control
  const { placeholder, placeholderDocPart } = listed
  if (placeholder === undefined && placeholderDocPart === undefined) return listed
  const { isEmpty, text } = contentOf(document, control)
  const showingPlaceholder = isEmpty || (wasShowing === true && (!placeholder || placeholder === text))
  return { ...listed, showingPlaceholder }
}

export const isControlInBody = (document: WordDocument, { blockIds = [] }: ContentControl): boolean =>
  blockIds.length === 0 || blockIds.some((id) => findBlock(document, id) !== undefined)

/** Whether the control stands anywhere: in the body, a header, a footer, a note or a text box. */
export const isControlInText = (document: WordDocument, control: ContentControl): boolean =>
  isControlInBody(document, control) || sideTextsWith(document, control).length > 0

/** Controls as they stand in the text, outer ones first. Those of headers, notes and the like come last. */
export function inTextOrder(document: WordDocument, controls: readonly ContentControl[]): readonly ContentControl[] {
  const places = new Map<string, number>()
  walkBlocks(document.blocks, (block) => {
    places.set(block.id, places.size)
    if (block.type === 'paragraph') walkNodes(block.children, ({ id }) => void places.set(id, places.size))
  })
  const placeOf = ({ inlineNodeId, blockIds = [] }: ContentControl) =>
    places.get(inlineNodeId ?? blockIds[0] ?? '') ?? places.size
  return controls.toSorted((a, b) => placeOf(a) - placeOf(b))
}

/** The text that a control holds, with a line for each paragraph. Objects among it count for nothing. */
export const contentControlText = (document: WordDocument, control: ContentControl): string =>
  contentOf(document, control).text.replaceAll('\uFFFC', '')

/** Where an inline control stands in its paragraph. */
export function inlineControlRange(document: WordDocument, control: ContentControl): TextRange | undefined {
  const found = control.inlineNodeId === undefined ? undefined : findInlineNode(document, control.inlineNodeId)
  if (!found) return undefined
  const { paragraph, node } = found
  const start = inlineOffsetOf(paragraph.children, node.id)!
  const at = (offset: number) => ({ blockId: paragraph.id, offset })
  return { anchor: at(start), focus: at(start + inlineNodeLength(node)) }
}

/**
 * A control that still asks for its text, where the selection stands in that question. It is one thing to a person. The
 * texts of older forms have blanks instead, and no control.
 */
export function promptAt(
  document: WordDocument,
  selection: WordSelection,
): { readonly control?: ContentControl; readonly range: TextRange } | undefined {
  return blanksAt(document, selection) ?? questionAt(document, selection) ?? oldPromptAt(document, selection)
}

/** Old letters ask by the code of a field. Who writes beside it means to go on there. */
function oldPromptAt(
  document: WordDocument,
  { anchor, focus }: WordSelection,
): { readonly range: TextRange } | undefined {
  const paragraph = anchor.blockId === focus.blockId ? findParagraph(document, focus.blockId) : undefined
  const [from, to] = [Math.min(anchor.offset, focus.offset), Math.max(anchor.offset, focus.offset)]
  const find = (nodes: readonly InlineNode[], offset: number): TextRange | undefined => {
    let start = offset
    for (const node of nodes) {
      const end = start + inlineNodeLength(node)
      const isInside = start < from && to < end
      const children = isInside ? childrenOf(node) : undefined
      if (node.type === 'field' && isInside && promptOfField(node.instruction) === inlineText(node.children)) {
        const at = (place: number) => ({ blockId: focus.blockId, offset: place })
        return { anchor: at(start), focus: at(end) }
      }
      if (children) return find(children, start)
      start = end
    }
    return undefined
  }
  const range = paragraph && find(paragraph.children, 0)
  return range && { range }
}

function blanksAt(document: WordDocument, selection: WordSelection) {
  const range = formTextAt(document, selection)
  const { anchor, focus } = selection
  // Where its labels can be changed, too, a caret beside the blanks writes there.
  const isBeside =
    range && anchor.offset === focus.offset && [range.anchor.offset, range.focus.offset].includes(focus.offset)
  if (isBeside && !isFormOnly(document)) return undefined
  const paragraph = range && findParagraph(document, range.anchor.blockId)
  const text = paragraph && inlineText(paragraph.children).slice(range.anchor.offset, range.focus.offset)
  return text && text.trim() === '' ? { range } : undefined
}

function questionAt(document: WordDocument, selection: WordSelection) {
  if (!document.contentControls.some(({ importedShowingPlaceholder }) => importedShowingPlaceholder)) return undefined
  const control = controlAt(document, selection)
  if (!control?.importedShowingPlaceholder || control.checkBox || control.rowIds) return undefined
  if (publicContentControl(document, control).showingPlaceholder === false) return undefined
  const range = inlineControlRange(document, control) ?? rangeOfBlocks(document, control)
  return range && { control, range }
}

/**
 * The control whose prompt comes back once the text of a range is gone: it holds nothing else. A choice of a list goes whole,
 * and so does the list that had none.
 */
export function controlEmptiedBy(document: WordDocument, range: TextRange) {
  const control = document.contentControls.length > 0 ? controlAt(document, range) : undefined
  if (!control || control.checkBox || control.rowIds) return undefined
  const whole = inlineControlRange(document, control) ?? rangeOfBlocks(document, control)
  if (control.type === 'dropDownList' && !hasLockedContents(control)) {
    const isChosen = !control.importedShowingPlaceholder || isFormOnly(document)
    return whole && isChosen ? { control, start: whole.anchor } : undefined
  }
  if (!isTypedIn(control)) return undefined
  const { placeholder, placeholderDocPart } = control
  // A field of a form that shows nothing couldn't be found again.
  if (placeholder === undefined && placeholderDocPart === undefined && !isFormOnly(document)) return undefined
  const isAt = (a: WordPosition, b: WordPosition) => a.blockId === b.blockId && a.offset === b.offset
  const { anchor, focus } = range
  const isWhole =
    whole &&
    ((isAt(whole.anchor, anchor) && isAt(whole.focus, focus)) ||
      (isAt(whole.anchor, focus) && isAt(whole.focus, anchor)))
  return isWhole ? { control, start: whole.anchor } : undefined
}

function rangeOfBlocks(document: WordDocument, { blockIds = [] }: ContentControl): TextRange | undefined {
  const paragraphs = blockIds.flatMap((id) => findParagraph(document, id) ?? [])
  const [first, last] = [paragraphs[0], paragraphs.at(-1)]
  if (!first || !last) return undefined
  const end = { blockId: last.id, offset: inlineLength(last.children) }
  return { anchor: { blockId: first.id, offset: 0 }, focus: end }
}

/** What an empty control asks for. */
export const promptOf = ({ type, placeholder }: ContentControl): string =>
  placeholder ?? (type === 'dropDownList' ? 'Choose an item.' : 'Click or tap here to enter text.')

/** That text is grey, and what takes its place isn't. */
export const PROMPT_COLOR = '808080'

/** Kinds of content controls that hold text of one's own. */
const TYPED_IN: ReadonlySet<string | undefined> = new Set([undefined, 'text', 'richText', 'comboBox', 'date'])

/** Whether people write in a control's text. */
export const isTypedIn = (control: ContentControl): boolean => TYPED_IN.has(control.type) && !hasLockedContents(control)

/** Whether a stretch of text begins what is written in a control, and isn't all of it. */
export const beginsControl = (
  document: Pick<WordDocument, 'contentControls'>,
  paragraph: ParagraphBlock,
  from: number,
  to: number,
): boolean =>
  controlsWithin(document, paragraph).some(
    ({ control, start, end }) => control.inlineNodeId !== undefined && isTypedIn(control) && start === from && to < end,
  )

/**
 * The place behind the control that ends at another one, if what is typed there would go on in the control, as it would in
 * the text of an older form.
 */
export function placeBehindControl(document: WordDocument, { blockId, offset }: WordPosition) {
  const caret = { blockId, offset }
  const text = isFormOnly(document) ? undefined : formTextAt(document, { anchor: caret, focus: caret })
  const ends =
    text?.focus.offset === offset ||
    document.contentControls.some((control) => {
      if (control.inlineNodeId === undefined || !control.blockIds?.includes(blockId) || !isTypedIn(control))
        return false
      return inlineControlRange(document, control)?.focus.offset === offset
    })
  return ends ? ({ blockId, offset, isBehindControl: true } as const) : undefined
}

/** The same place in the control that begins there, where otherwise one would write in another that ends there. */
export const placeInControl = (document: WordDocument, { blockId, offset }: WordPosition): WordPosition =>
  placeBehindControl(document, { blockId, offset }) ? { blockId, offset, isInControl: true } : { blockId, offset }

/** The innermost control that holds the whole selection; of two that touch at a caret, the one that it writes in. */
export function controlAt(document: WordDocument, { anchor, focus }: WordSelection): ContentControl | undefined {
  const around = document.contentControls.filter((control) => {
    if (![anchor, focus].every(({ blockId }) => control.blockIds?.includes(blockId))) return false
    if (control.inlineNodeId === undefined) return true
    const range = inlineControlRange(document, control)
    return [anchor, focus].every(
      ({ blockId, offset, isBehindControl, isInControl }) =>
        range?.anchor.blockId === blockId &&
        range.anchor.offset <= offset &&
        (isBehindControl || (isInControl && range.anchor.offset < offset)
          ? offset < range.focus.offset
          : offset <= range.focus.offset),
    )
  })
  const outer = new Set(around.map(({ parentId }) => parentId))
  const innermost = around.filter(({ id }) => !outer.has(id))
  const isWrittenIn = (control: ContentControl) =>
    isTypedIn(control) && inlineControlRange(document, control)?.focus.offset === focus.offset
  return (innermost.length > 1 && !focus.isInControl && innermost.find(isWrittenIn)) || innermost.at(-1)
}

/** Whether only what is filled in may be changed. */
export const isFormOnly = ({ documentProtection }: Pick<WordDocument, 'documentProtection'>): boolean =>
  documentProtection?.mode === 'forms' && documentProtection.enforcement !== false

/** Texts, boxes and lists to fill in as older forms have them, with their places. */
function formFieldsOf({ id: blockId, children }: ParagraphBlock, isMeant: (node: FieldNode) => boolean) {
  const found: { readonly node: FieldNode; readonly range: TextRange }[] = []
  const visit = (nodes: readonly InlineNode[], from: number) => {
    let offset = from
    for (const node of nodes) {
      const end = offset + inlineNodeLength(node)
      if (node.type === 'field' && isMeant(node)) {
        found.push({ node, range: { anchor: { blockId, offset }, focus: { blockId, offset: end } } })
      } else if (!isDeletion(node)) visit(childrenOf(node) ?? [], offset)
      offset = end
    }
  }
  visit(children, 0)
  return found
}

function formFieldAt(document: WordDocument, { anchor, focus }: WordSelection, isMeant: (node: FieldNode) => boolean) {
  const paragraph = anchor.blockId === focus.blockId ? findParagraph(document, anchor.blockId) : undefined
  if (!paragraph) return undefined
  const [from, to] = [Math.min(anchor.offset, focus.offset), Math.max(anchor.offset, focus.offset)]
  return formFieldsOf(paragraph, isMeant).find(({ range }) => range.anchor.offset <= from && to <= range.focus.offset)
}

/** The text of an older form that holds a selection. */
export function formTextAt(document: WordDocument, selection: WordSelection): TextRange | undefined {
  return formFieldAt(document, selection, isFormText)?.range
}

/** The text of a form's sections that aren't protected, where it holds a selection. */
export function openTextAt(document: WordDocument, { anchor, focus }: WordSelection): TextRange | undefined {
  const { sections, blocks } = document
  if (!isFormOnly(document) || !sections.some(({ isOpenInForms }) => isOpenInForms)) return undefined
  const texts: WordBlock[][] = [[]]
  for (const block of blocks) {
    if (block.type === 'sectionBreak') texts.push([])
    else texts.at(-1)!.push(block)
  }
  for (const [index, text] of texts.entries()) {
    const paragraphs = sections[index]?.isOpenInForms ? paragraphsOf({ blocks: text }) : []
    const isThere = [anchor, focus].every(({ blockId }) => paragraphs.some(({ id }) => id === blockId))
    const [first, last] = [paragraphs[0], paragraphs.at(-1)]
    if (!isThere || !first || !last) continue
    const end = { blockId: last.id, offset: inlineLength(last.children) }
    return { anchor: { blockId: first.id, offset: 0 }, focus: end }
  }
  return undefined
}

/** What still fits into the text of an older form when it takes the place of a selection there. */
export function fittingFormText(document: WordDocument, selection: WordSelection, text: string): string {
  const { node, range } = formFieldAt(document, selection, isFormText) ?? {}
  const most = node?.type === 'field' ? node.formField?.maxLength : undefined
  if (most === undefined || !range) return text
  const kept = range.focus.offset - range.anchor.offset - Math.abs(selection.focus.offset - selection.anchor.offset)
  // Never half of a character.
  return text.slice(0, Math.max(0, most - kept)).replace(/[\uD800-\uDBFF]$/, '')
}

/** The list of an older form that is selected, or that the caret touches. */
export function formListAt(document: WordDocument, selection: WordSelection): FieldNode | undefined {
  return formFieldAt(document, selection, isFormList)?.node
}

/** What somebody who only fills in a form writes in at the moment. */
export function fieldAround(document: WordDocument, selection: WordSelection): TextRange | undefined {
  const control = controlAt(document, selection)
  if (!control) return formTextAt(document, selection) ?? openTextAt(document, selection)
  return inlineControlRange(document, control) ?? rangeOfBlocks(document, control)
}

/** In a form, a selection that leaves the field in which it began ends with that: its labels can't be changed. */
export function keptInField(document: WordDocument, range: TextRange): TextRange {
  const { anchor, focus } = range
  const field =
    isFormOnly(document) && !fieldAround(document, range) ? fieldAround(document, { anchor, focus: anchor }) : undefined
  if (!field) return range
  const order = (id: string) => paragraphsOf(document).findIndex((one) => one.id === id)
  const isForward =
    anchor.blockId === focus.blockId ? anchor.offset < focus.offset : order(anchor.blockId) < order(focus.blockId)
  const end = isForward ? field.focus : field.anchor
  return end.blockId === anchor.blockId && end.offset === anchor.offset ? range : { anchor, focus: end }
}

/** Whether what is filled in there may have several lines. */
export function takesLines(document: WordDocument, selection: WordSelection): boolean {
  const control = controlAt(document, selection)
  if (!control) return (formTextAt(document, selection) ?? openTextAt(document, selection)) !== undefined
  const { type, isMultiLine } = control
  return isTypedIn(control) && (type === undefined || type === 'richText' || isMultiLine === true)
}

/** Whether what is filled in there is plain text, as in all fields of a form. */
export function takesWordsOnly(document: WordDocument, selection: WordSelection): boolean {
  if (isFormOnly(document)) return true
  const control = document.contentControls.length > 0 ? controlAt(document, selection) : undefined
  if (control?.type === undefined || control.type === 'richText') return false
  if (!isTypedIn(control) && (control.type !== 'dropDownList' || hasLockedContents(control))) return false
  // Before a field that was filled in, one writes beside it.
  const { anchor, focus } = selection
  const isCaret = anchor.blockId === focus.blockId && anchor.offset === focus.offset
  const start = inlineControlRange(document, control)?.anchor.offset
  return !isCaret || start !== focus.offset || focus.isInControl === true || !!control.importedShowingPlaceholder
}

/** A field to fill in. Those in a text box stand where the box does, and are reached in it. */
export interface FieldStop extends TextRange {
  readonly box?: { readonly drawingId: string; readonly elementId: string; readonly field: TextRange }
}

/** The text boxes of a form that have fields, each with the one that comes first in that direction. */
function boxesWithFields(document: WordDocument, paragraph: ParagraphBlock, step: 1 | -1): FieldStop[] {
  const found: FieldStop[] = []
  const { id: blockId, children } = paragraph
  walkNodes(children, (node) => {
    if (node.type !== 'inlineDrawing') return
    for (const { id: elementId, textBlocks: blocks = [] } of node.elements) {
      const lines = paragraphsOf({ blocks })
      const edge = lines.at(step > 0 ? 0 : -1)
      if (!edge) continue
      const inside = { ...document, blocks, contentControls: controlsOfLines([], blocks, document.contentControls) }
      const outside = { blockId: edge.id, offset: step > 0 ? -1 : Infinity }
      const field = fieldBeside(inside, { anchor: outside, focus: outside }, step)
      const offset = inlineOffsetOf(children, node.id) ?? 0
      const place = { anchor: { blockId, offset }, focus: { blockId, offset: offset + 1 } }
      if (field && !field.box) found.push({ ...place, box: { drawingId: node.id, elementId, field } })
    }
  })
  return found
}

/** The next field to fill in, or the one before, in the order of the text. The last leads to the first, or to nothing. */
export function fieldBeside(
  document: WordDocument,
  { anchor, focus }: WordSelection,
  step: 1 | -1,
  goesRound = true,
): FieldStop | undefined {
  const paragraphs = paragraphsOf(document)
  const places = new Map(paragraphs.map(({ id }, index) => [id, index]))
  const holders = new Set(document.contentControls.map(({ parentId }) => parentId))
  const compare = (a: WordPosition, b: WordPosition) =>
    (places.get(a.blockId) ?? 0) - (places.get(b.blockId) ?? 0) || a.offset - b.offset
  const controls = document.contentControls.flatMap((control): TextRange[] => {
    // Contents lists and cover pages stand in controls, too.
    const isFilledIn =
      !holders.has(control.id) && !control.rowIds && !hasLockedContents(control) && control.type !== 'docPartObj'
    const range = isFilledIn && (inlineControlRange(document, control) ?? rangeOfBlocks(document, control))
    return range && places.has(range.anchor.blockId) ? [range] : []
  })
  const isBox = ({ formField }: FieldNode) => formField?.checkBox !== undefined && formField.enabled !== false
  const isFilledIn = (node: FieldNode) => isFormText(node) || isFormList(node) || isBox(node)
  // Where all text can be changed, older fields are like any other words.
  const older = isFormOnly(document)
    ? paragraphs.flatMap((paragraph): FieldStop[] => [
        ...formFieldsOf(paragraph, isFilledIn).map(({ range }) => range),
        ...boxesWithFields(document, paragraph, step),
      ])
    : []
  const fields: readonly FieldStop[] = [...controls, ...older].toSorted(
    (a, b) => compare(a.anchor, b.anchor) || compare(a.focus, b.focus),
  )
  const [start, end] = compare(anchor, focus) <= 0 ? [anchor, focus] : [focus, anchor]
  const isIn = (field: TextRange) => compare(field.anchor, start) <= 0 && compare(end, field.focus) <= 0
  // Where two touch, one is in the first of them, unless the second is selected.
  const isSame = (field: TextRange) => compare(field.anchor, start) === 0 && compare(end, field.focus) === 0
  const at = fields.findIndex(isSame)
  const current = at < 0 ? fields.findIndex(isIn) : at
  const next =
    current >= 0
      ? fields[current + step]
      : step > 0
        ? fields.find((field) => compare(field.anchor, end) > 0)
        : fields.findLast((field) => compare(field.focus, start) < 0)
  return next ?? (goesRound ? fields.at(step > 0 ? 0 : -1) : undefined)
}

function sideContentOf(lines: readonly SideLine[], { id, blockIds = [] }: ContentControl) {
  const texts = lines.flatMap((line): string[] => {
    const isWhole = line.controls?.includes(id)
    const runs = isWhole ? line.runs : line.runs.filter((run) => run.controls?.includes(id))
    const own = blockOfLine(line)
    if (!own) return isWhole || runs.length > 0 ? [plainRunsText(runs)] : []
    if (isWhole) return [blockPlainText(own)]
    const held: string[] = []
    walkInlineNodes([own], (node) => {
      if (node.type === 'inlineGroup' && node.contentControlId === id) held.push(inlineText(node.children))
    })
    if (held.length > 0) return held
    walkBlocks([own], (block) => {
      if (block.type === 'paragraph' && blockIds.includes(block.id)) held.push(inlineText(block.children))
    })
    return held
  })
  const text = texts.join('\n')
  return { isEmpty: text === '', text }
}

function contentOf(
  document: WordDocument,
  control: ContentControl,
): { readonly isEmpty: boolean; readonly text: string } {
  const { inlineNodeId, rootBlockIds, blockIds } = control
  const [beside] = isControlInBody(document, control) ? [] : sideTextsWith(document, control)
  if (beside) return sideContentOf(beside.lines, control)
  if (inlineNodeId !== undefined) {
    const node = findInlineNode(document, inlineNodeId)?.node
    const children = node?.type === 'inlineGroup' ? node.children : []
    return { isEmpty: isEmptyInlines(children), text: inlineText(children) }
  }
  const lines: string[] = []
  let isEmpty = true
  const visit = (block: WordBlock) => {
    if (block.type === 'paragraph') lines.push(inlineText(block.children))
    isEmpty &&= block.type === 'paragraph' && isEmptyInlines(block.children)
  }
  for (const id of (rootBlockIds?.length ? rootBlockIds : blockIds) ?? []) {
    const block = findBlock(document, id)
    if (block) walkBlocks([block], visit)
  }
  return { isEmpty, text: lines.join('\n') }
}
