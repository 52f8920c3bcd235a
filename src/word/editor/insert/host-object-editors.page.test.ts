import { mount } from '@vue/test-utils'
import { expect, onTestFinished, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { defineComponent, h } from 'vue'
import { body, ids, openDocument, run } from '@/kernels/docx/document.fixture'
import DocxEditor from '../DocxEditor.vue'
import { DOCX_EMBEDDED_OBJECT_EDITORS } from './host-object-editors'

/** Any package will do for one that only the host reads. */
const packageOf = (text: string) => openDocument(body(text)).save().slice()

/** A host's workbook editor: a press makes the next version of the file. */
const HostSheet = defineComponent({
  props: { data: { type: Uint8Array, required: true }, fileName: String, readonly: Boolean },
  emits: ['ready'],
  // `revision` is a plain variable, so a press doesn't render again; the new count shows when
  // `getState` or `exportFile` is next called.
  setup({ data, fileName }, { emit }) {
    let revision = 0
    emit('ready', {
      getState: () => ({ revision }),
      // The text carries the revision, so after one press the package says "xlsx 1 true" and
      // differs from the one that was opened.
      exportFile: async (format: string) => new Blob([packageOf(`${format} ${revision} ${data.length > 0}`)]),
    })
    return () => h('button', { onClick: () => revision++ }, `Change ${fileName}`)
  },
})

test('a host’s own editor changes a workbook inside of a document', async () => {
  const kernel = openDocument(body('One'))
  kernel.registerMedia('picture', { bytes: Uint8Array.of(1), mimeType: 'image/png', size: { width: 40, height: 20 } })
  const mimeType = 'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet'
  kernel.registerMedia('sums', { bytes: packageOf('Sums'), mimeType, fileName: 'Sums.xlsx' })
  // Offset 3 is the end of "One", and the picture registered above serves as the object's visible
  // image.
  run(kernel, {
    type: 'embeddedObject.insert',
    at: { blockId: ids(kernel)[0]!, offset: 3 },
    assetId: 'picture',
    object: { assetId: 'sums', packageType: 'xlsx' },
  })
  const host = document.body.appendChild(document.createElement('div'))
  host.style.height = '860px'
  const editor = mount(DocxEditor, {
    attachTo: host,
    props: { source: kernel.save() },
    global: { provide: { [DOCX_EMBEDDED_OBJECT_EDITORS as symbol]: { xlsx: HostSheet } } },
  })
  onTestFinished(() => {
    editor.unmount()
    host.remove()
  })
  await vi.waitFor(() => expect(editor.vm.ready()).toBe(true))
  const revision = () => editor.vm.getSnapshot().revision
  await page.getByTitle('Open the embedded file').dblClick()
  // The name matches as a part of the button's full label, "Change Sums.xlsx".
  await page.getByRole('button', { name: 'Change' }).click()
  await page.getByRole('button', { name: 'Put into the document' }).click()
  await vi.waitFor(() => expect(revision()).toBe(1))
})
