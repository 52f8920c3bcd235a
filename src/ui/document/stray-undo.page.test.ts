/*
 * Types into one field and presses undo in an empty one beside it, then checks both values and
 * which input events came through.
 */
import { expect, onTestFinished, test } from 'vitest'
import { userEvent } from 'vitest/browser'
import { keepUndoInField } from './stray-undo'

test('a field that has nothing to undo takes nothing back elsewhere', async () => {
  const [page, typed, empty] = [document.createElement('div'), ...['', ''].map(() => document.createElement('input'))]
  page!.append(typed!, empty!)
  document.body.append(page!)
  onTestFinished(() => page!.remove())
  // Capturing on the shared parent comes before the listener of the field itself, so a stopped
  // `historyUndo` never gets into `steps`.
  page!.addEventListener('beforeinput', keepUndoInField, true)
  const steps: string[] = []
  typed!.addEventListener('beforeinput', ({ inputType }) => void steps.push(inputType))
  const values = () => Array.from(page!.querySelectorAll('input'), ({ value }) => value)
  typed!.focus()
  await userEvent.keyboard('Leeks')
  empty!.focus()
  await userEvent.keyboard('{Control>}z{/Control}{Control>}z{/Control}')
  expect(values()).toEqual(['Leeks', ''])
  expect(steps).not.toContain('historyUndo')
  typed!.focus()
  await userEvent.keyboard('{Control>}z{/Control}')
  expect(values()).toEqual(['', ''])
})
