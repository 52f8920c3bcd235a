/*
 * Checks when commands of a connected application are refused for the sake of the person at the
 * document. Each test calls `useApplicationReads` in the setup of an empty component, wraps a stub
 * interface with `showReads` and runs commands through it. The answers of the callbacks change
 * between runs, since they are asked anew for every command.
 */
import { mount } from '@vue/test-utils'
import { expect, test } from 'vitest'
import { type ApplicationReads, useApplicationReads } from './application-reads'

test('what an application planned before somebody decided about unsaved work isn’t written into what they restored', async () => {
  let isUndecided = true
  let reads: ApplicationReads | undefined
  const editor = mount({
    setup() {
      reads = useApplicationReads({ aiAutoScroll: false }, () => isUndecided)
      return () => null
    },
  })
  const commands = [
    { type: 'get', effect: 'read' },
    { type: 'set', effect: 'write' },
  ] as const
  const open = () =>
    reads!.showReads({ executeCommands: async () => 'done', getCommandManifest: () => ({ commands }) }, () => {})
  const run = (api: ReturnType<typeof open>, type: string) =>
    (api.executeCommands as (command: object) => Promise<unknown>)({ type })
  // This read is allowed while undecided, but it is remembered as made before the decision.
  expect(await run(open(), 'get')).toBe('done')
  isUndecided = false
  // A new interface doesn't help: what was read before is remembered by `useApplicationReads`, not
  // by the wrapped object.
  const restored = open()
  await expect(run(restored, 'set')).rejects.toMatchObject({ details: { reason: 'PersonHasDecided' } })
  // The read after the decision clears the memory, so the same write that was just refused now
  // passes. The order of the two matters.
  expect([await run(restored, 'get'), await run(restored, 'set')]).toEqual(['done', 'done'])
  editor.unmount()
})

test('a comment that somebody is answering isn’t deleted by an application', async () => {
  let answered = ['c1']
  let reads: ApplicationReads | undefined
  const editor = mount({
    setup() {
      reads = useApplicationReads(
        { aiAutoScroll: false },
        () => false,
        () => answered,
      )
      return () => null
    },
  })
  const api = reads!.showReads(
    { executeCommands: async () => 'done', getCommandManifest: () => ({ commands: [] }) },
    () => {},
  )
  const run = (...commands: object[]) => (api.executeCommands as (given: object[]) => Promise<unknown>)(commands)
  const own = { type: 'comment.delete', commentId: 'c1' }
  // The harmless insert goes first to show that one refused command stops the whole batch before
  // any of it is executed.
  for (const command of [own, { type: 'comment.deleteAll' }]) {
    await expect(run({ type: 'text.insert' }, command)).rejects.toMatchObject({
      details: { reason: 'PersonIsWriting' },
    })
  }
  // The id is found under whatever property holds it, here `comment` instead of `commentId`. It
  // passes because only c1 is being answered.
  expect(await run({ type: 'comment.delete', comment: 'c2' })).toBe('done')
  answered = []
  expect(await run(own)).toBe('done')
  editor.unmount()
})
