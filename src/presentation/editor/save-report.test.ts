/*
 * Checks that a save report tells lost notes once but repeats other losses, and that slides are
 * named by their numbers.
 */
import { expect, test } from 'vitest'
import { ref } from 'vue'
import type { SaveDiagnostic } from '../session'
import { createSaveReport } from './save-report'

test('notes without a place in the file are told once, by the numbers of their slides', () => {
  const slides = ['a', 'b', 'c'].map((id) => ({ id }))
  const report = createSaveReport({ document: ref({ slides }) } as never, (key, { slides: numbers, reason } = {}) =>
    [key, numbers ?? reason].join(': '),
  )
  const notes = (slideId: string, notesPath = slideId): SaveDiagnostic => ({
    code: 'speakerNotesNotWritten',
    message: '',
    slideId,
    notesPath,
    reason: '',
  })
  const other: SaveDiagnostic = { code: 'signatureRemoved', message: 'Unsigned.' }
  // The calls run in order on one report. In the third, 'b' is told again because its path 'x' is
  // new.
  expect([
    report([notes('b')]),
    report([notes('b')]),
    report([notes('b', 'x'), notes('c'), other]),
    report([other]),
    report([]),
  ]).toEqual([
    'notesLost: 2',
    undefined,
    'notesLost.several: 2, 3 savedPartly: Unsigned.',
    'savedPartly: Unsigned.',
    undefined,
  ])
})
