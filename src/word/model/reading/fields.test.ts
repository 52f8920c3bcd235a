import { expect, test } from 'vitest'
import type { ContentControl } from '../records/annotation'
import { createBlankDocument, createParagraph } from '../index'
import { fieldBeside } from './content-control-listing'

test('Tab goes through the fields of a form in the order of its text, and from the last to the first', () => {
  const control = (id: string, more: Partial<ContentControl> = {}): ContentControl => ({ id, blockIds: [id], ...more })
  const document = {
    ...createBlankDocument('Form'),
    blocks: ['title', 'name', 'note', 'day'].map((id) => createParagraph(id, 'Text')),
    contentControls: [control('day'), control('note', { lock: 'contentLocked' }), control('name')],
  }
  const from = (blockId: string, step: 1 | -1) => {
    const at = { blockId, offset: 1 }
    return fieldBeside(document, { anchor: at, focus: at }, step)?.anchor.blockId
  }
  expect(['title', 'name', 'day'].map((id) => from(id, 1))).toEqual(['name', 'day', 'name'])
  expect(['title', 'name', 'day'].map((id) => from(id, -1))).toEqual(['day', 'day', 'name'])
})
