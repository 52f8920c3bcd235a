/*
 * Pins down which commands a deletion gives and which format a shortcut sets. Small documents are
 * put together by hand, and the commands are compared by type, and for cells by target too,
 * without being applied. The order of the commands is part of what is expected.
 */
import { expect, test } from 'vitest'
import { createBlankDocument, createParagraph, type TableBlock, type WordDocument } from '@/word/model'
import { selectionDeleteCommands, textDeleteCommands, toggledInlineFormat } from './selection-edits'

/** A row of a form: a label, a list and a day that are filled in, a name that is still asked for. */
function formRow(mode?: 'forms'): WordDocument {
  const cell = (id: string, text: string, isField = true) => {
    const { children, ...paragraph } = createParagraph(id, text)
    // The group and its control point at each other: the group's id is the control's
    // `inlineNodeId`, and its `contentControlId` is the control's id. Both have to match for the
    // text to count as a field.
    const field = { id: `in-${id}`, type: 'inlineGroup', contentControlId: id, children } as const
    return { id: `cell-${id}`, blocks: [{ ...paragraph, children: isField ? [field] : children }] }
  }
  const cells = [cell('label', 'Class', false), cell('list', 'Clocks'), cell('day', '1 May'), cell('name', 'Name?')]
  // The selected cells aren't the whole table.
  const below = ['a', 'b', 'c', 'd'].map((id) => cell(id, 'x', false))
  const rows = [cells, below].map((row, index) => ({ id: `row-${index}`, cells: row }))
  const table: TableBlock = { id: 'table', type: 'table', rows }
  const control = (id: string) => ({ id, inlineNodeId: `in-${id}`, blockIds: [id], placeholder: 'Name?' })
  return {
    ...createBlankDocument('Form'),
    blocks: [table, createParagraph('below')],
    contentControls: [
      { ...control('list'), type: 'dropDownList', choices: [{ text: 'Clocks', value: 'c' }] },
      { ...control('day'), type: 'date' },
      { ...control('name'), type: 'text', importedShowingPlaceholder: true },
    ],
    ...(mode && { documentProtection: { enforcement: true, mode } }),
  }
}

// The name gets no command on Delete, as it already shows its prompt. The label is plain text, so
// it is emptied only where the form isn't protected. Cut doesn't look at fields: every selected
// paragraph with text gets a `text.delete`, the prompt included.
test.each([
  ['Delete', undefined, ['text.delete label', 'contentControl.data.set list', 'contentControl.data.set day']],
  ['Delete', 'forms', ['contentControl.data.set list', 'contentControl.data.set day']],
  ['Cut', undefined, ['text.delete label', 'text.delete list', 'text.delete day', 'text.delete name']],
] as const)('%s over cells of a form, protected for %s: fields ask again, or go along', (key, mode, expected) => {
  const at = { blockId: 'table', offset: 0 }
  const objectIds = ['table', 'cell-label', 'cell-list', 'cell-day', 'cell-name']
  const commands = selectionDeleteCommands(formRow(mode), { kind: 'table', anchor: at, focus: at, objectIds }, key)
  // Text deletions are told by their paragraph, the others by their control; here both carry the
  // id given to `cell`.
  const told = commands?.map((one) =>
    one.type === 'text.delete' ? `${one.type} ${one.range.anchor.blockId}` : `${one.type} ${'id' in one && one.id}`,
  )
  expect(told).toEqual(expected)
})

test('a field that stays when its line is deleted asks for its text again', () => {
  const [label, answer] = [createParagraph('label', 'Name: '), createParagraph('answer', 'Ada')]
  const field = { id: 'in-name', type: 'inlineGroup', contentControlId: 'name', children: answer.children } as const
  const document = {
    ...createBlankDocument('Form'),
    blocks: [{ ...label, children: [...label.children, field] }],
    contentControls: [{ id: 'name', inlineNodeId: 'in-name', blockIds: ['label'], lock: 'sdtLocked' as const }],
  }
  const at = (offset: number) => ({ blockId: 'label', offset })
  const types = (from: number) =>
    textDeleteCommands(document, { anchor: at(from), focus: at(9) }).map(({ type }) => type)
  // The label takes offsets 0 to 6 and the field 6 to 9. From 0 the range covers the whole field,
  // which is locked and so stays and is set to empty; from 7 it only cuts into the answer, and
  // nothing is asked again.
  expect([types(0), types(7)]).toEqual([['text.delete', 'contentControl.data.set', 'selection.set'], ['text.delete']])
})

test('words that are bold by their style are no longer so after one Ctrl+B', () => {
  const heading = { ...createParagraph('heading', 'Kilns'), styleId: 'Strong' }
  const style = { id: 'Strong', name: 'Strong', type: 'paragraph', textFormat: { bold: true } } as const
  const document = { ...createBlankDocument('x'), blocks: [heading, createParagraph('text', 'Ash')], styles: [style] }
  const from = (blockId: string) => ({ anchor: { blockId, offset: 0 }, focus: { blockId: 'text', offset: 2 } })
  const within = { anchor: { blockId: 'heading', offset: 1 }, focus: { blockId: 'heading', offset: 3 } }
  // Bold goes off only if the whole range shows it. Inside the heading the style makes all of it
  // bold, so the result is false; from the heading into the plain paragraph it is mixed, and in
  // the plain one absent, so both give true.
  expect(
    [within, from('heading'), from('text')].map((range) => toggledInlineFormat(document, range, 'b').bold),
  ).toEqual([false, true, true])
})
