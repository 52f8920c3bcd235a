/*
 * Checks how Tab finds the next or previous field of a form, both for content controls around
 * blocks and for older form fields inside a paragraph. The expected places also fix which fields
 * are passed over and how the round closes at the ends.
 */
import { expect, test } from 'vitest'
import type { ContentControl } from '../records/annotation'
import type { FieldNode, FormField } from '../records/inline'
import type { TextRange } from '../records/position'
import { createBlankDocument, createParagraph } from '../index'
import { fieldBeside, inTextOrder } from './content-control-listing'

test('Tab goes through the fields of a form in the order of its text, and from the last to the first', () => {
  const control = (id: string, more: Partial<ContentControl> = {}): ContentControl => ({ id, blockIds: [id], ...more })
  // The controls are listed out of text order on purpose. The locked one and the one of type
  // docPartObj are no stops.
  const document = {
    ...createBlankDocument('Form'),
    blocks: ['title', 'name', 'note', 'contents', 'day'].map((id) => createParagraph(id, 'Text')),
    contentControls: [
      control('day'),
      control('note', { lock: 'contentLocked' }),
      control('contents', { type: 'docPartObj' }),
      control('name'),
    ],
  }
  const from = (blockId: string, step: 1 | -1) => {
    const at = { blockId, offset: 1 }
    return fieldBeside(document, { anchor: at, focus: at }, step)?.anchor.blockId
  }
  // The title lies in no control, so the search also has to work from a caret outside the fields.
  expect(['title', 'name', 'day'].map((id) => from(id, 1))).toEqual(['name', 'day', 'name'])
  expect(['title', 'name', 'day'].map((id) => from(id, -1))).toEqual(['day', 'day', 'name'])
  // The listing, unlike Tab, keeps locked controls. One whose block isn't in the body goes last.
  const listed = inTextOrder(document, [control('header'), ...document.contentControls])
  expect(listed.map(({ id }) => id)).toEqual(['name', 'note', 'contents', 'day', 'header'])
})

test('Tab reaches the texts and boxes of older forms, and fields that touch each other', () => {
  const field = (id: string, fieldType: string, text: string, formField: FormField): FieldNode => ({
    id,
    type: 'field',
    fieldType,
    instruction: fieldType,
    formField,
    children: createParagraph(id, text).children,
  })
  // The offsets run on without gaps: label 0-3, nr 3-5, locked 5-6, box 6-7, end 7-10, list 10-11.
  // The box takes one place although its text is empty.
  const children = [
    ...createParagraph('label', 'Nr ').children,
    field('nr', 'FORMTEXT', '12', {}),
    field('locked', 'FORMTEXT', '3', { enabled: false }),
    field('box', 'FORMCHECKBOX', '', { checkBox: {} }),
    field('end', 'FORMTEXT', 'end', {}),
    field('list', 'FORMDROPDOWN', '', { choice: 'a', choices: ['a', 'b'] }),
  ]
  const document = {
    ...createBlankDocument('Form'),
    blocks: [{ ...createParagraph('p'), children }],
    documentProtection: { mode: 'forms' as const },
  }
  const place = (offset: number) => ({ blockId: 'p', offset })
  const stops: string[] = []
  let stop: TextRange = { anchor: place(0), focus: place(0) }
  // Each press starts from the range that the last one returned; the fifth comes round to the
  // first field.
  for (let press = 0; press < 5; press++) {
    stop = fieldBeside(document, stop, 1)!
    stops.push(`${stop.anchor.offset}-${stop.focus.offset}`)
  }
  expect(stops).toEqual(['3-5', '6-7', '7-10', '10-11', '3-5'])
})
