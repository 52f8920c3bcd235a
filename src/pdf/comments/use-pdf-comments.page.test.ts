import { PDFDocument } from '@cantoo/pdf-lib'
import { expect, test, vi } from 'vitest'
import { effectScope, nextTick, shallowRef } from 'vue'
import type { SubmittedComment } from '@/ui/canvas'
import { PdfViewerDocument } from '../document/open-document'
import { createPdfEditingModel } from '../editing/model'
import { usePdfComments } from './use-pdf-comments'

test('the host hears of new comments and answers, and its failures undo nothing', async () => {
  const file = await PDFDocument.create()
  file.addPage([400, 300])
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
          if (heard.length === 2) throw new Error('offline')
        },
      }),
      documentId: () => ' plan ',
      onError,
      selection: () => undefined,
      page: () => 1,
      reveal: () => {},
      revision: () => revision,
      bytes: () => document.value!.getBytes(),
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
  comments.composer.value = { focusComposer }
  await nextTick()
  expect(focusComposer).toHaveBeenCalledOnce()
  await comments.add('Look here')
  expect(comments.failure.value).toBeUndefined()
  const id = comments.activeId.value
  await comments.add('I see', id)
  const shared = { documentId: 'plan', format: 'pdf', threadId: id, actor: { id: 'u1', name: 'Ada' } }
  expect(heard).toMatchObject([
    { ...shared, kind: 'thread', messageId: id, text: 'Look here', revision: 1 },
    { ...shared, kind: 'reply', messageId: comments.activeId.value, text: 'I see', revision: 2 },
  ])
  expect([onError.mock.calls.length, comments.annotations.value.length]).toEqual([1, 2])
  scope.stop()
})
