/*
 * Checks that labelling an item with a tracked change of level also gives it the label of its
 * former level.
 */
import { expect, test } from 'vitest'
import { createParagraph, numberingPresets, type ParagraphBlock } from '@/word/model'
import { labelBlocks } from './labels'

test('an item that a tracked change brought to another level knows its label of before', () => {
  const definition = numberingPresets().find(({ kind }) => kind === 'numbering')!
  const item: ParagraphBlock = { ...createParagraph('p', 'One'), listId: definition.id, listLevel: 0 }
  const propertyRevision = { id: 'change', previousListId: definition.id, previousListLevel: 1 }
  const [labelled] = labelBlocks([{ ...item, propertyRevision }], [definition], []) as readonly ParagraphBlock[]
  expect(labelled).toMatchObject({
    numbering: { level: 0 },
    propertyRevision: { previousNumbering: { id: definition.id, level: 1 } },
  })
  // Labelling again must hand back the very same object, because callers compare by identity to
  // see whether anything changed.
  expect(labelBlocks([labelled!], [definition], [])[0]).toBe(labelled)
})
