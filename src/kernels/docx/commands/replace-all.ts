import { placeAfter, type TextChange } from '@/text/differences'
import {
  changesAroundControls,
  type ChangedStretch,
  collectTextSpans,
  compileFindQuery,
  type ContentControl,
  contentControlText,
  controlsWithin,
  type DocxCommand,
  type HeldControl,
  isBoxSign,
  tickedBy,
  isTypedIn,
  lettersIn,
  listRefusing,
  OBJECT_CHARACTER,
  paragraphsOf,
  paragraphText,
  type TextRange,
  type WordPosition,
} from '@/word/model'
import type { DocumentEdit } from '../edit/document-edit'
import { controlCommands } from './controls'
import type { CommandFamily } from './family'

/** A stretch of a paragraph that gets another text. */
interface Place {
  readonly from: number
  readonly to: number
  readonly text: string
}

const withoutObjects = (text: string) => text.replaceAll(OBJECT_CHARACTER, '')

/** Fills in a control, or ticks it, as people do: that isn't a tracked change. */
function fill(edit: DocumentEdit, command: DocxCommand<'contentControl.data.set' | 'checkBox.update'>): void {
  const { isTracked } = edit
  if (command.type === 'checkBox.update') controlCommands[command.type](edit, command)
  else controlCommands[command.type](edit, command)
  edit.isTracked = isTracked
}

/** Other words within what a control asks: it goes on asking. */
function reword(edit: DocumentEdit, blockId: string, { from, to, text }: Place, { id }: ContentControl): void {
  const { isTracked } = edit
  edit.isTracked = false
  edit.replaceText(blockId, from, to, text)
  edit.isTracked = isTracked
  edit.set(
    'contentControls',
    edit.get('contentControls').map((one) => {
      return one.id === id ? { ...one, placeholder: contentControlText(edit.document, one) } : one
    }),
  )
}

/** Other text in a control, or beside it. */
function replaceStretch(edit: DocumentEdit, blockId: string, { control, start, old, next }: ChangedStretch): void {
  const place = { from: start, to: start + old.length, text: next }
  const { id, checkBox, choices, importedShowingPlaceholder: isAsking } = control ?? {}
  if (!control) {
    if (old) edit.replaceText(blockId, place.from, place.to, next)
    else edit.insertText({ blockId, offset: start, ...(start > 0 && { isBehindControl: true }) }, next)
  } else if (checkBox) {
    const checked = tickedBy(next, control) === true
    fill(edit, { type: 'checkBox.update', target: { kind: 'contentControl', id: control.id }, checked })
  } else if (isAsking) {
    const isAnswer = contentControlText(edit.document, control) === old && next !== ''
    const isTaken = isTypedIn(control) || choices?.some((choice) => choice.text === next)
    if (!isAnswer || !isTaken) return reword(edit, blockId, place, control)
    fill(edit, { type: 'contentControl.data.set', id: id!, values: [{ kind: 'text', text: next }] })
  } else replaceValue(edit, blockId, place)
}

/** Other words in a control, which hold on to it where they take the place of all that it has. */
function replaceValue(edit: DocumentEdit, blockId: string, { from, to, text }: Place): void {
  const paragraph = edit.paragraph(blockId)
  const spans = collectTextSpans(paragraph.children, 0, [], true).filter((one) => one.end > from && one.start < to)
  if (spans.length < 2 || !text) return edit.replaceText(blockId, from, to, text)
  edit.insertText({ blockId, offset: to }, text, spans[0]!.format)
  removeLetters(edit, blockId, from, to)
}

/** Objects between them stay. */
function removeLetters(edit: DocumentEdit, blockId: string, from: number, to: number): void {
  const pieces = lettersIn(edit.paragraph(blockId), from, to)
  for (const piece of pieces.toReversed()) edit.deleteInlines(blockId, piece.from, piece.to)
}

/** Replaces a text that reaches into controls. These stay whole, unless the new text has nothing that could be theirs. */
function replaceAround(
  edit: DocumentEdit,
  blockId: string,
  { from, to, text }: Place,
  controls: readonly HeldControl[],
): void {
  const old = paragraphText(edit.paragraph(blockId)).slice(from, to)
  const changes = changesAroundControls(controls, from, old, text)
  if (changes) for (const change of changes.toReversed()) replaceStretch(edit, blockId, change)
  else {
    const paragraph = edit.paragraph(blockId)
    const like = collectTextSpans(paragraph.children, 0, [], true).find(
      (one) => one.end > from && one.start < to && !isBoxSign(one),
    )
    removeLetters(edit, blockId, from, to)
    edit.insertText({ blockId, offset: from }, text, like?.format)
  }
}

/** Everywhere where no range is given. */
interface ReplacedRange {
  readonly range?: TextRange
  /** Set where the range is one of many. */
  readonly keepsSelection?: boolean
}

function replaceAll(edit: DocumentEdit, { query, replacement, options, scope }: DocxCommand<'text.replaceAll'>): void {
  if (query.trim() === '') return
  const expression = compileFindQuery(query, options)
  const single = new RegExp(expression.source, expression.flags.replace('g', ''))
  const { range, keepsSelection = !range } = (scope ?? {}) as ReplacedRange
  const spans = range
    ? edit.spans(range)
    : // Lists are made of the text, and follow it when they are updated.
      paragraphsOf(edit.document)
        .filter(({ generatedList }) => !generatedList)
        .map((paragraph) => ({ paragraph, from: 0, to: Infinity }))
  const { selection } = edit
  const replaced = new Map<string, readonly TextChange[]>()
  let locked: TextRange | undefined
  for (const { paragraph, from, to } of spans) {
    const text = paragraphText(paragraph)
    const matches = Array.from(text.matchAll(expression)).filter(
      ({ 0: found, index }) => withoutObjects(found) !== '' && index >= from && index + found.length <= to,
    )
    if (matches.length === 0) continue
    const isLocked = edit.lockTest(paragraph)
    const places: Place[] = []
    for (const { 0: found, index } of matches.toReversed()) {
      const end = index + found.length
      if (isLocked(index, end)) {
        locked = {
          anchor: { blockId: paragraph.id, offset: index },
          focus: { blockId: paragraph.id, offset: end },
        }
        continue
      }
      // A pattern's replacement may refer to what it has found.
      const text = options?.useRegExp ? withoutObjects(found.replace(single, replacement)) : replacement
      const place = { from: index, to: end, text }
      if (!listRefusing({ contentControls: edit.get('contentControls') }, paragraph, place)) places.push(place)
    }
    if (places.length === 0) continue
    const controls = controlsWithin({ contentControls: edit.get('contentControls') }, paragraph)
    const concerned = places.map(({ from: start, to: end }) =>
      controls.filter((one) => one.start < end && one.end > start),
    )
    if (concerned.every((some) => some.length === 0)) edit.replaceTexts(paragraph.id, places)
    else {
      for (const [index, place] of places.entries()) {
        edit.beginChange()
        if (concerned[index]!.length === 0) edit.replaceText(paragraph.id, place.from, place.to, place.text)
        else replaceAround(edit, paragraph.id, place, concerned[index]!)
      }
    }
    const changes = places.map(({ from: start, to: end, text }) => ({ start, end, text }))
    replaced.set(paragraph.id, changes.toReversed())
  }
  // Locked places are left out; where there are no others, that is said.
  if (locked && replaced.size === 0) edit.checkRange(locked)
  // Whoever replaces words everywhere stays where they are.
  const place = ({ blockId, offset }: WordPosition) => ({
    blockId,
    offset: placeAfter(offset, replaced.get(blockId) ?? []),
  })
  if (keepsSelection && selection) {
    edit.selection = { ...selection, anchor: place(selection.anchor), focus: place(selection.focus) }
  }
}

export const replacingCommands = { 'text.replaceAll': replaceAll } satisfies CommandFamily
