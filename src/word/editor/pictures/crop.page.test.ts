import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { encodePng } from '@/graphics/pictures'
import { ids, openDocument, run } from '@/kernels/docx/document.fixture'
import { openEditor } from '../editor.fixture'

test.each(['Enter', 'Escape'])('%s ends cropping and leaves the picture selected', async (key) => {
  const kernel = openDocument('<w:p><w:r><w:t>One</w:t></w:r></w:p>')
  const bytes = encodePng(Uint8Array.of(0, 0, 0, 255), 1, 1)
  kernel.registerMedia('photo', { bytes, mimeType: 'image/png', size: { width: 90, height: 60 } })
  run(kernel, { type: 'picture.insert', at: { blockId: ids(kernel)[0]!, offset: 0 }, assetId: 'photo' })
  const editor = await openEditor('', { source: kernel.save() })
  await expect.poll(() => document.querySelector('.qrn-kit-docx-word-inline--picture')).not.toBeNull()
  await page.elementLocator(document.querySelector('.qrn-kit-docx-word-inline--picture')!).click()
  const crop = page.getByRole('button', { name: 'Crop', exact: true })
  await crop.click()
  await expect.element(crop).toHaveAttribute('aria-pressed', 'true')
  await userEvent.keyboard(`{${key}}`)
  await expect.element(crop).toHaveAttribute('aria-pressed', 'false')
  expect(editor.getDocument().blocks).toHaveLength(1)
})
