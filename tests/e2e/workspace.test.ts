import { expect } from 'vitest'
import type { Page } from 'playwright'
import { phone, test } from './open-page'

const textFile = (name: string, text = name) => ({ name, mimeType: 'text/plain', buffer: Buffer.from(text) })

/** Lets files fall on the page, as from the desktop. */
async function drop(page: Page, ...files: { name: string; text: string }[]) {
  await page.evaluate((given) => {
    const dataTransfer = new DataTransfer()
    for (const { name, text } of given) dataTransfer.items.add(new File([text], name, { type: 'text/plain' }))
    for (const type of ['dragover', 'drop']) {
      document
        .querySelector('main')!
        .dispatchEvent(new DragEvent(type, { bubbles: true, cancelable: true, dataTransfer }))
    }
  }, files)
}

test('on a phone, work outlives a reload in the middle of typing', async ({ openPage }) => {
  const page = await openPage({ ...phone, plainText: true, locale: 'zh-CN' })
  await page.locator('input[type=file]').setInputFiles([textFile('one.txt'), textFile('two.txt')])
  await page.getByRole('textbox', { name: 'two.txt' }).waitFor()
  await page.getByRole('button', { name: '返回' }).click()
  await drop(page, { name: 'three.txt', text: 'Third' })

  const editor = page.getByRole('textbox', { name: 'three.txt' })
  await expect.poll(() => editor.inputValue()).toBe('Third')
  await page.getByRole('button', { name: '编辑文档' }).click()
  await editor.focus()
  await page.keyboard.press('End')
  // Typing never pauses, so that only a draft written meanwhile can help.
  await page.keyboard.type(' and something more that is long enough to take a while', { delay: 40 })
  await page.reload()

  const files = page.getByRole('list').getByRole('button', { name: /^打开 / })
  await files.nth(2).waitFor()
  expect(await files.allTextContents()).toEqual([
    expect.stringContaining('three'),
    expect.stringContaining('two'),
    expect.stringContaining('one'),
  ])
  await files.first().click()
  // At most the last second is missing.
  await expect.poll(() => editor.inputValue()).toMatch(/^Third and something more that is long/)
})
