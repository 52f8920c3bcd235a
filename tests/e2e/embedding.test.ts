import type { Page } from 'playwright'
import { expect } from 'vitest'
import { test } from './open-page'
import type {} from './embedding/main'

/** What all editors share. Members and events of one format belong into a group of their own below. */
const editors = [
  { format: 'docx', type: (page: Page) => page.keyboard.type('Ships') },
  {
    format: 'pptx',
    async type(page: Page) {
      await page.locator('.qrn-kit-pptx-stage [data-prompt="Click to add title"]').click()
      await page.keyboard.type('Ships')
      await page.keyboard.press('Escape')
    },
  },
  {
    format: 'vsdx',
    type: (page: Page) => page.locator('.qrn-kit-vsdx-editor__stencil-content button').nth(2).click(),
  },
  {
    format: 'xlsx',
    async type(page: Page) {
      await page.keyboard.type('Ships')
      await page.keyboard.press('Enter')
    },
  },
] as const

test.for(editors)(
  'a host embeds one editor, hears of its document and keeps it: $format',
  async (editor, { openPage }) => {
    const page = await openPage({ embedding: true, locale: 'en', viewport: { width: 1400, height: 900 } })
    const { format } = editor
    await page.waitForFunction(() => window.embed !== undefined)
    await page.evaluate(async (format) => {
      const kept: { version: object; blob: Blob }[] = []
      window.host = await window.embed(format, {
        locale: 'en-US',
        fileName: `harbour.${format}`,
        recoveryEnabled: false,
        // Versions are kept as a host's service would.
        versionAdapter: {
          list: async () => kept.map(({ version }) => version).toReversed(),
          load: async ({ versionId }: { versionId: string }) =>
            kept[Number(versionId)]!.blob.slice(0, window.host.props.loses ? 9 : undefined),
          async save({ documentId, blob, label }: { documentId: string; blob: Blob; label?: string }) {
            const version = { id: String(kept.length), documentId, format, label, createdAt: new Date().toISOString() }
            kept.push({ version, blob })
            return version
          },
        },
      })
    }, format)
    const ask = (member: string, ...values: unknown[]) =>
      page.evaluate(([name, given]) => window.host.editor[name]!(...given) as Promise<unknown>, [
        member,
        values,
      ] as const)
    const heard = () => page.evaluate(() => window.host.events.map(({ name }) => name))
    await expect.poll(() => ask('ready'), { timeout: 60_000 }).toBe(true)
    expect(await heard()).toEqual(expect.arrayContaining(['ready', 'loaded']))
    expect(await ask('isDirty')).toBe(false)

    await editor.type(page)
    await expect.poll(() => ask('isDirty')).toBe(true)
    expect(await heard()).toContain('change')

    // A version is saved, and later one goes back to it.
    await ask('openVersionHistory')
    await page.getByRole('button', { name: 'Save version' }).click()
    await expect.poll(heard).toContain('versionSaved')
    await page.getByRole('button', { name: 'Restore' }).first().click()
    await expect.poll(heard).toContain('versionRestored')
    await page.getByRole('button', { name: 'Open as copy' }).click()
    await expect.poll(heard).toContain('versionOpenCopy')
    // One that can't be opened leaves the document as it is.
    await page.evaluate(() => void (window.host.props.loses = true))
    await page.getByRole('button', { name: 'Restore' }).first().click()
    await expect.poll(heard).toContain('error')
    expect(await ask('getLoadError')).toBeUndefined()
    expect(await ask('ready')).toBe(true)

    // The host takes the file, which makes the document saved; then it opens that file by an address.
    await page.evaluate(async () => {
      const { editor } = window.host
      let file: unknown
      await editor.saveFile!({ deliver: (blob: Blob) => void (file = blob) })
      window.host.props.source = URL.createObjectURL(file as Blob)
    })
    await expect.poll(heard).toEqual(expect.arrayContaining(['saved', 'progress']))
    await expect.poll(() => ask('ready')).toBe(true)
    expect(await ask('isDirty')).toBe(false)

    // What can't be opened is told, and the editor goes on with something else.
    await ask('open', 'data:,no%20document')
    expect(await page.evaluate(() => window.host.editor.getLoadError!() !== undefined)).toBe(true)
  },
)
