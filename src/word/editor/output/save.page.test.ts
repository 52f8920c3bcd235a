/*
 * Runs useDocxOutput on a stub controller that refuses with ReviewLost until mayLoseReview is set,
 * to see when the person is asked and what each answer leads to.
 */
import { expect, test } from 'vitest'
import { createApp } from 'vue'
import { WordEditorError } from '@/word/model'
import { type OutputPorts, useDocxOutput } from './save'

test('a document whose review can’t be written whole is saved if the person wants it, and never unasked', async () => {
  const file = new Blob(['file'])
  const controller = {
    getRevision: () => 1,
    async save({ mayLoseReview }: { readonly mayLoseReview: boolean }) {
      if (!mayLoseReview) throw new WordEditorError('ReviewLost', 'Review export validation failed: a comment')
      return file
    },
  }
  // Used up in order: the first attended save is declined, the second accepted.
  const answers = [false, true]
  const ports = {
    controller,
    isDirty: () => true,
    fileName: () => 'a.docx',
    emit: () => undefined,
    confirm: async () => true,
    openedFile: () => undefined,
    onSaved: () => undefined,
    confirmLostReview: async () => answers.shift(),
    commitPendingInput: () => undefined,
    renumberBeforeSaving: async () => undefined,
  } as unknown as OutputPorts
  const output = createApp({}).runWithContext(() => useDocxOutput(ports))
  const save = () => output.files.saveFile()
  await expect(output.saveUnattended()).rejects.toThrow('a comment')
  // Both answers are left, so the unattended save rethrew without asking.
  expect(answers).toHaveLength(2)
  await expect(save()).rejects.toThrow('a comment')
  // Accepting makes save write a second time, now with mayLoseReview true.
  expect(await save()).toBe(file)
})
