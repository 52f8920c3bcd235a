/*
 * Registers Markdown with the shared checks for AI writes: which extensions and kernel it has, how
 * its plugin is made, sample write commands, and how to read back the text they change. The
 * samples are built from the document under test, so the text is read before the list is made.
 */
import { type Application, everyWrite } from '../../../tools/documents/connected-application'
import { createMarkdownArtifactPlugin } from '../artifact-plugin'
import { wordStretches } from '../model'

/**
 * Four characters from offset 2, used as it is by the plain edits and in place of a word stretch
 * when the text has none.
 */
const range = { start: 2, end: 6 }

export const documents = everyWrite({
  extensions: ['md'],
  kernels: ['markdown-kernel'],
  plugin: createMarkdownArtifactPlugin,
  examples: async ({ read }) => {
    const { content } = await read({ type: 'document.get' })
    // Settings and code have no marks.
    const [words = range] = wordStretches(content, { start: 0, end: content.length })
    return [
      { type: 'setContent', content: '# New' },
      { type: 'replaceText', range, text: 'Ж' },
      { type: 'insertText', offset: 2, text: 'Ж' },
      { type: 'deleteText', range },
      { type: 'wrapText', range, before: '<u>', after: '</u>' },
      { type: 'formatText', range: words, mark: 'bold' },
      { type: 'insertBlock', offset: 0, block: 'table' },
    ]
  },
  describe: async ({ read }: Application) => (await read({ type: 'document.get' })).content,
})
