import { type Application, everyWrite } from '../../../tools/documents/connected-application'
import { createMarkdownArtifactPlugin } from '../artifact-plugin'

const range = { start: 2, end: 6 }

export const documents = everyWrite({
  extensions: ['md'],
  kernels: ['markdown-kernel'],
  plugin: createMarkdownArtifactPlugin,
  examples: async () => [
    { type: 'setContent', content: '# New' },
    { type: 'replaceText', range, text: 'Ж' },
    { type: 'insertText', offset: 2, text: 'Ж' },
    { type: 'deleteText', range },
    { type: 'wrapText', range, before: '<u>', after: '</u>' },
    { type: 'formatText', range, mark: 'bold' },
    { type: 'insertBlock', offset: 0, block: 'table' },
  ],
  describe: async ({ read }: Application) => (await read({ type: 'document.get' })).content,
})
