import { expect, test } from 'vitest'
import { OfficeKernelInstance } from '@/core/kernels'
import { createKernel } from '@/kernels/pptx'
import { Deck } from '@/kernels/pptx/kernel.fixture'
import { applyEditorActions, PptxKernelSession } from './session'
import { EditorSyncLink } from './sync'
import type { EditorSyncPresence } from './saved-session'

const bytes = Deck.create().kernel.save()

/** Editors whose messages reach each other, themselves included. */
function editors(...ids: readonly string[]) {
  const handlers = new Set<(message: unknown) => void>()
  const send = (message: unknown) => handlers.forEach((handle) => handle(structuredClone(message)))
  const subscribe = (handler: (message: unknown) => void) => {
    handlers.add(handler)
    return () => void handlers.delete(handler)
  }
  const opened = ids.map((actorId) => {
    const session = PptxKernelSession.open(OfficeKernelInstance.from(createKernel), bytes.slice(), 'deck')
    let presences: readonly EditorSyncPresence[] = []
    const errors: string[] = []
    const link = new EditorSyncLink(
      session,
      { send, subscribe },
      {
        actorId,
        onPresence: (list) => (presences = list),
        onError: ({ error, phase }) => errors.push(`${phase}: ${(error as Error).message}`),
      },
    )
    const names = () => session.peekDocument().slides.map(({ name }) => name)
    return { session, link, errors, names, presences: () => presences }
  })
  return { opened, send }
}

test('editors of one presentation stay in step, undoing included', () => {
  const { opened, send } = editors('ann', 'bob')
  const [ann, bob] = opened as [(typeof opened)[0], (typeof opened)[0]]
  const [slide] = ann.session.peekDocument().slides
  applyEditorActions(ann.session, [{ type: 'updateSlideMetadata', slideId: slide!.id, name: 'First' }])
  expect(bob.names()[0]).toBe('First')
  expect(bob.session.canUndo).toBe(false)
  ann.session.undo()
  expect(bob.names()).toEqual(ann.names())
  ann.session.redo()
  expect(bob.names()[0]).toBe('First')
  expect(bob.link.getState()).toMatchObject({ remoteTransactionCount: 3, duplicateTransactionCount: 0 })

  ann.link.broadcastPresence({ actorId: 'ann', selection: { elementIds: [] }, updatedAt: 1 })
  expect(bob.presences().map(({ actorId }) => actorId)).toEqual(['ann'])
  ann.link.removePresence('ann')
  expect(bob.presences()).toEqual([])

  send({ type: 'presence-remove', documentId: 'deck' })
  send({ type: 'presence-remove', documentId: 'other', actorId: 'x' })
  expect(bob.errors).toEqual(['receive: Editor sync presence-remove actorId must be a string'])
  bob.link.disconnect()
  applyEditorActions(ann.session, [{ type: 'updateSlideMetadata', slideId: slide!.id, name: 'Alone' }])
  expect(bob.names()[0]).toBe('First')
})
