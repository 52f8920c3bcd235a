/*
 * Runs the comments composable against a real PDF made in memory and, in the second test, against
 * a handful of stub ports. The first test writes two comments and an answer through actual file
 * edits and follows what the host is told. The second follows the place of a new comment and what
 * becomes of the keyboard while no composer appears.
 */
import { PDFDocument } from '@cantoo/pdf-lib'
import { expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { effectScope, nextTick, shallowRef } from 'vue'
import type { SubmittedComment } from '@/ui/canvas'
import { PdfViewerDocument } from '../document/open-document'
import { createPdfEditingModel } from '../editing/model'
import { type PdfCommentsPorts, type PdfMarkedText, usePdfComments } from './use-pdf-comments'

test('the host hears of new comments and answers, and its failures undo nothing', async () => {
  const file = await PDFDocument.create()
  file.addPage([400, 300])
  // Hands out a copy at each call, so an edit can't alter the bytes that this document holds.
  const heldBy = (bytes: Uint8Array) => ({ getBytes: async () => bytes.slice() }) as unknown as PdfViewerDocument
  const document = shallowRef<PdfViewerDocument | undefined>(heldBy(await file.save()))
  const model = shallowRef(createPdfEditingModel(document.value!))
  let revision = 0
  const heard: SubmittedComment<'pdf'>[] = []
  const onError = vi.fn()
  const scope = effectScope()
  const comments = scope.run(() =>
    usePdfComments({
      document,
      model: () => model.value,
      editable: () => true,
      fontResolver: () => undefined,
      currentUser: () => ({ id: 'u1', name: 'Ada' }),
      host: () => ({
        commentSubmitted(comment) {
          heard.push(comment)
          // Thrown after the answer was recorded, so the host fails at the second comment although
          // it has heard of it.
          if (heard.length === 2) throw new Error('offline')
        },
      }),
      documentId: () => ' plan ',
      onError,
      selection: () => undefined,
      page: () => 1,
      top: () => 0,
      reveal: () => {},
      revision: () => revision,
      bytes: () => document.value!.getBytes(),
      // Stands in for the viewer: the revision rises and document and model are replaced before
      // the promise settles, which is why the host later hears revisions 1 and 2.
      async apply(bytes) {
        revision++
        document.value = heldBy(bytes)
        model.value = createPdfEditingModel(document.value)
        return document.value
      },
      text: (key) => key,
    }),
  )!
  await comments.newComment()
  const focusComposer = vi.fn()
  // The composer arrives after newComment has finished, as when the panel loads late; the watcher
  // then has to give it the focus.
  comments.composer.value = { focusComposer }
  await nextTick()
  expect(focusComposer).toHaveBeenCalledOnce()
  await comments.add('Look here')
  expect(comments.failure.value).toBeUndefined()
  // A successful add makes the new comment the active one, so its id is read from there.
  const id = comments.activeId.value
  await comments.add('I see', id)
  const shared = { documentId: 'plan', format: 'pdf', threadId: id, actor: { id: 'u1', name: 'Ada' } }
  expect(heard).toMatchObject([
    { ...shared, kind: 'thread', messageId: id, text: 'Look here', revision: 1 },
    { ...shared, kind: 'reply', messageId: comments.activeId.value, text: 'I see', revision: 2 },
  ])
  // The host's error was reported once, and both comments are still in the file.
  expect([onError.mock.calls.length, comments.annotations.value.length]).toEqual([1, 2])

  // However late somebody writes it, what stands above is read first.
  comments.anchor.value = { pageNumber: 1, rect: { x: 0.1, y: 0.01, width: 0.2, height: 0.01 }, quote: '' }
  // Its y of 0.01 lies above the first comment, which newComment had put at 0 + 0.025.
  await comments.add('Title?')
  expect(comments.items.value.map(({ text }) => text)).toEqual(['Title?', 'Look here', 'I see'])
  scope.stop()
})

test('a new comment stands in the margin until somebody selects what it is about', async () => {
  let selection: PdfMarkedText | undefined
  // Just the ports that newComment touches. The computed values are lazy, so those that would need
  // the others are never evaluated.
  const ports: Partial<PdfCommentsPorts> = {
    document: shallowRef({} as PdfViewerDocument),
    model: () => undefined,
    editable: () => true,
    selection: () => selection,
    page: () => 2,
    top: () => 0.5,
    reveal: () => {},
  }
  const scope = effectScope()
  const comments = scope.run(() => usePdfComments(ports as PdfCommentsPorts))!
  await comments.newComment()
  // The height is the top of the view plus the sign's size, 0.5 + 0.025.
  expect(comments.anchor.value).toMatchObject({ pageNumber: 2, quote: '', rect: { x: 0.965, y: 0.525 } })
  const bbox = { x: 0.2, y: 0.6, width: 0.3, height: 0.02 }
  selection = { pageNumber: 2, text: 'Those words', bbox, rects: [bbox] }
  await comments.newComment()
  // With the selection gone, a third call must keep the words chosen before instead of going back
  // to the margin.
  selection = undefined
  await comments.newComment()
  expect(comments.anchor.value).toMatchObject({ quote: 'Those words', rect: bbox })
  // Its field never came. What is typed after the document was closed is for others.
  scope.stop()
  // Stopping the scope releases the keys held for the composer, so typing reaches this field at
  // once.
  const other = document.body.appendChild(document.createElement('input'))
  other.focus()
  await userEvent.keyboard('tide')
  expect(other.value).toBe('tide')
  other.remove()
})
