/*
 * Mounts a component that swaps the wide editor for the phone one and back, and checks that an
 * edit, its undo and the unsaved mark outlive each swap. The picture is 40 by 20, so a quarter
 * turn can be read from the exported size.
 */
import { mount } from '@vue/test-utils'
import { expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { defineComponent, h, ref } from 'vue'
import ImageEditor from '../editor/ImageEditor.vue'
import MobileImage from '../phone/MobileImage.vue'

interface Editor {
  getDocument(): unknown
  isDirty(): boolean
  exportFile(): Promise<Blob>
  undo(): unknown
}

test('a window made as narrow as a phone, and wide again, shows what was done to a picture', async () => {
  await page.viewport(1280, 800)
  const canvas = new OffscreenCanvas(40, 20)
  canvas.getContext('2d')!.fillRect(0, 0, 10, 10)
  const source = await canvas.convertToBlob({ type: 'image/jpeg' })
  const shown = ref<Editor>()
  const Surface = defineComponent({
    props: { phone: Boolean },
    // Another component type in the same place makes Vue unmount one editor and mount the other.
    setup: (props) => () =>
      h(props.phone ? MobileImage : ImageEditor, {
        source,
        fileName: 'pier.jpg',
        ref: (editor) => (shown.value = editor as unknown as Editor),
      }),
  })
  const wrapper = mount(Surface, { attachTo: document.body })
  const sizeOf = async (phone: boolean) => {
    await wrapper.setProps({ phone })
    // The new editor loads its picture asynchronously, so its document has to be there before the
    // export.
    await vi.waitUntil(() => shown.value?.getDocument())
    const file = await shown.value!.exportFile()
    const { width, height } = await createImageBitmap(file)
    return [file.type, width, height, shown.value!.isDirty()]
  }
  try {
    expect(await sizeOf(false)).toEqual(['image/jpeg', 40, 20, false])
    await page.getByRole('button', { name: 'Rotate right' }).click()
    expect(await sizeOf(true)).toEqual(['image/jpeg', 20, 40, true])
    await expect.poll(() => sizeOf(false)).toEqual(['image/jpeg', 20, 40, true])
    shown.value!.undo()
    // The turn was made in an earlier editor instance than the one that undoes it, and the picture
    // counts as unchanged again.
    expect(await sizeOf(true)).toEqual(['image/jpeg', 40, 20, false])
  } finally {
    wrapper.unmount()
  }
})
