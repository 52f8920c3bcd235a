/*
 * Checks that saving waits for content still on its way, even when more of it is announced during
 * the wait.
 */
import { expect, test } from 'vitest'
import { createApp } from 'vue'
import { useDocumentFiles } from './document-files'

test('who saves while pictures are still being read saves them, too', async () => {
  let content = 'words'
  const session = {}
  const files = createApp({}).runWithContext(() =>
    useDocumentFiles({
      nativeFormat: 'txt',
      // The length is enough to name a state because the text only grows: 5, then 9, then 13
      // characters.
      state: () => ({ session, stateId: content.length }),
      fileName: () => 'a.txt',
      openedFile: () => undefined,
      ending: /\.txt$/,
      nameless: 'a',
      write: async () => new Blob([content]),
      finishTyping() {},
      onFailure(error) {
        throw error
      },
    }),
  )
  const read = async (name: string) => {
    const reading = new Promise((resolve) => setTimeout(resolve, 20))
    files.saveAfter(reading)
    await reading
    content += ` ${name}`
  }
  // "cat" is announced only after "sea" has arrived, so a save that waited just once would miss
  // it.
  void read('sea').then(() => read('cat'))
  expect(await (await files.saveFile()).text()).toBe('words sea cat')
  expect(files.isDirty.value).toBe(false)
})
