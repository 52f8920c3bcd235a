/*
 * Plays a conflict of two writers through the real editor in a browser. An adapter in memory
 * refuses a save that isn't based on its last version; a second copy of the same file plays the
 * other writer. The merge has to keep their text and move the editor's base version forward, or
 * the last save would be refused too.
 */
import { mount } from '@vue/test-utils'
import { afterEach, expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import type { DocumentVersion, VersionAdapter } from '@/core/recovery'
import { body, ids, openDocument, run } from '@/kernels/docx/document.fixture'
import { paragraphsOf, paragraphText } from '../../model'
import DocxEditor from '../DocxEditor.vue'

const cleanups: (() => void)[] = []
afterEach(() => cleanups.splice(0).forEach((clean) => clean()))

test('a newer version that saving has met is merged, and the next version goes on from it', async () => {
  await page.viewport(1440, 900)
  const host = document.body.appendChild(document.createElement('div'))
  host.style.height = '860px'
  const opened = openDocument(body('The harbour is old', 'The ships are new'))
  const source = opened.save()
  const saved: (DocumentVersion & { readonly file: Blob })[] = []
  // Ids count up from "0", and so does the year, so the last entry is also the newest.
  const add = (documentId: string, file: Blob) => {
    const version = { id: `${saved.length}`, documentId, format: 'docx', createdAt: `202${saved.length}-01-01`, file }
    saved.push(version)
    return version
  }
  const versionAdapter: VersionAdapter = {
    list: async () => saved,
    load: async ({ versionId }) => saved.find(({ id }) => id === versionId)!.file,
    async save({ documentId, baseVersionId, blob }) {
      // While nothing is saved, the last id is undefined, and only a save without a base passes.
      if (baseVersionId !== saved.at(-1)?.id) throw Object.assign(new Error('Conflict'), { status: 409 })
      return add(documentId, blob)
    },
  }
  const editor = mount(DocxEditor, { attachTo: host, props: { source, versionAdapter, fileName: 'harbour.docx' } })
  cleanups.push(
    () => editor.unmount(),
    () => host.remove(),
  )
  await vi.waitFor(() => expect(editor.vm.ready()).toBe(true))
  await editor.vm.saveVersion()
  const [first, second] = ids(opened) as [string, string]
  // Both offsets are the lengths of the texts, 18 and 17, so the words are appended.
  run(opened, { type: 'text.insert', at: { blockId: first, offset: 18 }, text: ' and deep' })
  run(opened, { type: 'text.insert', at: { blockId: second, offset: 17 }, text: ' and fast' })
  // Goes around the check in `save`, as if the other writer had been first.
  add(saved[0]!.documentId, new Blob([opened.save()]))
  // The editor read the file by itself, so the block id is taken from its own document.
  const [mine] = paragraphsOf(editor.vm.getDocument())
  editor.vm.dispatch({ type: 'text.insert', at: { blockId: mine!.id, offset: 18 }, text: ' and small' })

  await expect(editor.vm.saveVersion()).rejects.toThrow('newer')
  await page.getByRole('button', { name: 'Merge', exact: true }).click()
  const view = page.getByRole('region', { name: 'Both copies side by side' })
  await expect.element(view.getByText('and deep').first()).toBeVisible()
  await expect.element(view.getByText('and small').first()).toBeVisible()
  // Only the first paragraph was changed by both; the second takes their text without a choice.
  await view.getByText('Theirs', { exact: true }).last().click()
  await page.getByRole('button', { name: 'Merge', exact: true }).click()
  const texts = () => paragraphsOf(editor.vm.getDocument()).map(paragraphText)
  await expect.poll(texts).toEqual(['The harbour is old and deep', 'The ships are new and fast'])
  await editor.vm.saveVersion()
  // The first version, theirs and the merged one.
  expect(saved).toHaveLength(3)
})
