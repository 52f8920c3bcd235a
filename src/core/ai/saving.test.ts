/*
 * Checks the shape and revision rules for batches, then the save gate built by `createAiSaveGate`.
 * The `gate` helper ties a gate to a revision that the test can move, so a test can play the host,
 * advance the document and see when the hook is asked again. Refusals are compared by error code.
 */
import { expect, it, vi } from 'vitest'
import { assertAiBaseRevision, assertAiBatchShape } from './batch'
import { createAiSaveGate, type AiPersistHook } from './saving'

// The limits are 2 commands and 11 bytes. As JSON, the single text takes 12 characters with its
// quotes and brackets, one too many; the three numbers take 7, so there it is the count that
// refuses.
it.each([
  [[], 'A batch must contain at least one command.'],
  [[1, 2, 3], 'A batch is limited to 2 commands; received 3.'],
  [['12345678'], 'A batch is limited to 11 bytes; received 12.'],
])('refuses a batch of %j', (commands, message) => {
  expect(() => assertAiBatchShape(commands, { limits: { maxCommands: 2, maxRequestBytes: 11 } })).toThrow(message)
})

// The editor is at 4 in each case. The text '4' is refused although it reads the same, and 3 is
// well formed but stale, hence the different code.
it.each([
  [undefined, 'InvalidArgument', 'baseRevision is required for a write; the editor is at revision 4.'],
  ['4', 'InvalidArgument', 'baseRevision must be a non-negative integer; received 4.'],
  [2.5, 'InvalidArgument', 'baseRevision must be a non-negative integer; received 2.5.'],
  [3, 'RevisionConflict', 'Expected revision 3 but the editor is at 4. Re-read the document and reapply the change.'],
])('refuses the base revision %j', (baseRevision, code, message) => {
  expect(() => assertAiBaseRevision(baseRevision, 4)).toThrow(expect.objectContaining({ code, message }))
})

const save = { type: 'document.save' }

function gate(persist?: AiPersistHook, isReadOnly = false) {
  const state = { revision: 1 }
  const options = {
    isReadOnly: () => isReadOnly,
    editorLabel: 'Demo',
    getRevision: () => state.revision,
    getContext: () => 'here',
  }
  return { state, ...createAiSaveGate({ persist, ...options }) }
}

it('asks the host once for each revision that it has stored', async () => {
  const persist = vi.fn<AiPersistHook>(async () => ({ persisted: true }))
  const { run, persistWrite, state } = gate(persist)
  expect(await run([save], { baseRevision: 1, summary: '' })).toEqual({
    success: true,
    revision: 1,
    noop: true,
    persistence: { persisted: true },
  })
  expect(await run([save], { baseRevision: 1 })).toMatchObject({ persistence: { unchanged: true } })
  expect(persist.mock.calls).toEqual([[{ revision: 1, trigger: 'save' }, 'here']])
  state.revision = 2
  // Fails the next call alone. The failed write leaves revision 2 unrecorded, so the save below
  // reaches the host again and succeeds.
  persist.mockRejectedValueOnce(new Error('disk full'))
  expect(await persistWrite({ revision: 2, trigger: 'write' })).toEqual({
    persisted: false,
    reason: 'Host persistence failed: disk full',
  })
  expect(await run([save], { baseRevision: 2 })).toMatchObject({ persistence: { persisted: true } })
})

it('leaves other batches alone, and says why it cannot save', async () => {
  const persist = async () => ({ persisted: true })
  expect(await gate(persist).run([{ type: 'other' }])).toBeUndefined()
  const failures = [
    [gate(persist).run([{}, save], {}), 'InvalidArgument'],
    [gate(persist, true).run([save], { baseRevision: 1 }), 'ReadOnly'],
    [gate().run([save], { baseRevision: 1 }), 'NotSupported'],
    [gate(persist).run([save]), 'InvalidArgument'],
    [gate(persist).run([save], { baseRevision: 0 }), 'RevisionConflict'],
  ] as const
  for (const [attempt, code] of failures) await expect(attempt).rejects.toMatchObject({ code })
  // Saving takes both a hook and an editor that isn't read-only.
  expect([gate(persist).available(), gate(persist, true).available(), gate().available()]).toEqual([true, false, false])
})
