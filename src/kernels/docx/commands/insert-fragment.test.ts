import { expect, test } from 'vitest'
import {
  captureClipboardFragment,
  type ClipboardFragment,
  childrenOf,
  type InlineNode,
  looksOfBlocks,
  paragraphsOf,
  takeOutCommands,
  type TextRange,
} from '@/word/model'
import { body, ids, openDocument, run } from '../document.fixture'
import { NAMESPACES } from '../package/new-package'
import type { WordKernel } from '../word-kernel'

const text = (letters: string) => `<w:r><w:t xml:space="preserve">${letters}</w:t></w:r>`
const char = (type: string) => `<w:r><w:fldChar w:fldCharType="${type}"/></w:r>`
const field = (code: string, result: string) =>
  `${char('begin')}<w:r><w:instrText>${code}</w:instrText></w:r>${char('separate')}${text(result)}${char('end')}`
const control = (content: string) =>
  `<w:sdt><w:sdtPr><w:tag w:val="name"/><w:id w:val="77"/></w:sdtPr><w:sdtContent>${content}</w:sdtContent></w:sdt>`
const commented = (letters: string) =>
  `<w:commentRangeStart w:id="3"/>${text(letters)}<w:commentRangeEnd w:id="3"/><w:r><w:commentReference w:id="3"/></w:r>`
const bookmark = (letters: string) =>
  `<w:bookmarkStart w:id="5" w:name="place"/>${text(letters)}<w:bookmarkEnd w:id="5"/>`
const math = (letters: string) => `<m:r><m:t>${letters}</m:t></m:r>`
const fraction = `<m:oMath><m:f><m:num>${math('a')}</m:num><m:den>${math('b')}</m:den></m:f></m:oMath>`
const inserted = (letters: string) =>
  `<w:ins w:id="9" w:author="Bob" w:date="2026-01-01T00:00:00Z">${text(letters)}</w:ins>`

const type = (name: string) => `application/vnd.openxmlformats-officedocument.wordprocessingml.${name}+xml`
const part = (kind: string, content: string) => ({
  path: `word/${kind}.xml`,
  kind,
  type: type(kind),
  text: `<w:${kind}${NAMESPACES}>${content}</w:${kind}>`,
})
/** Notes and comments are there when the text refers to them. */
function open(...paragraphs: string[]): WordKernel {
  const all = body(...paragraphs)
  return openDocument({
    body: all,
    parts: [
      part(
        'footnotes',
        all.includes('footnoteReference') ? `<w:footnote w:id="2">${body('said so')}</w:footnote>` : '',
      ),
      part('comments', all.includes('comment') ? `<w:comment w:id="3" w:author="Eve">${body('why?')}</w:comment>` : ''),
    ],
  })
}

/** All that the text says, with what stands beside it. */
function shown({ document }: WordKernel): string[] {
  const say = (nodes: readonly InlineNode[]): string =>
    nodes
      .map((node) => {
        const inner = say(childrenOf(node) ?? [])
        if (node.type === 'text') return node.text
        if (node.type === 'footnoteReference')
          return `^${document.footnotes.find(({ id }) => id === node.footnoteId)?.text.trim()}^`
        if (node.type === 'commentAnchor') {
          const { author, text: said } = document.comments.find(({ id }) => id === node.commentId)!
          return `(${inner}: ${author} ${said})`
        }
        if (node.type === 'inlineGroup' && node.contentControlId !== undefined)
          return `[${inner}: ${document.contentControls.find(({ inlineNodeId }) => inlineNodeId === node.id)?.tag}]`
        if (node.type === 'field') return `{${node.instruction.trim()}: ${inner}}`
        if (node.type === 'bookmark') return `<${node.name}: ${inner}>`
        if (node.type === 'math') return `=${node.textFallback}=`
        if (node.type === 'revision')
          return `+${inner}: ${document.revisions.find(({ id }) => id === node.revisionId)?.author}+`
        return inner
      })
      .join('')
  const { footnotes, comments, contentControls, revisions } = document
  const counts = [footnotes, comments, contentControls, revisions].map(({ length }) => length).join(' ')
  return [...paragraphsOf(document).map(({ children }) => say(children)), counts]
}

const rangeIn = (kernel: WordKernel, paragraph: number, from: number, to: number): TextRange => {
  const blockId = ids(kernel)[paragraph]!
  return { anchor: { blockId, offset: from }, focus: { blockId, offset: to } }
}
const paste = (kernel: WordKernel, fragment: ClipboardFragment, paragraph: number, offset: number) =>
  run(kernel, { type: 'fragment.insert', at: { blockId: ids(kernel)[paragraph]!, offset }, fragment })

test.each<[name: string, content: string, length: number, said: string, records: string]>([
  ['a footnote', `${text('b')}<w:r><w:footnoteReference w:id="2"/></w:r>`, 2, 'b^said so^', '1 0 0 0'],
  ['a comment', commented('bc'), 2, '(bc: Eve why?)', '0 1 0 0'],
  ['a control', text('b') + control(text('cd')), 3, 'b[cd: name]', '0 0 1 0'],
  ['an emptied control', text('b') + control('') + text('c'), 2, 'b[: name]c', '0 0 1 0'],
  ['an equation', text('b') + fraction, 2, 'b=a/b=', '0 0 0 0'],
  ['a field', field('MERGEFIELD City', '«City»'), 6, '{MERGEFIELD City: «City»}', '0 0 0 0'],
  ['a bookmark', bookmark('bc'), 2, '<place: bc>', '0 0 0 0'],
  ['a tracked change', text('b') + inserted('cd'), 3, 'b+cd: Bob+', '0 0 0 1'],
])('%s goes along with its text, and a copy has its own', (_name, content, length, said, records) => {
  const kernel = open(`<w:p>${text('x')}${content}${text('y')}</w:p>`, 'end')
  const before = kernel.document
  const start = shown(kernel)
  expect(start).toEqual([`x${said}y`, 'end', records])
  const range = rangeIn(kernel, 0, 1, 1 + length)
  const fragment = captureClipboardFragment(before, range)!
  const cut = takeOutCommands(before, fragment, [{ type: 'text.delete', range }])

  run(kernel, cut)
  expect(shown(kernel)).toEqual(['xy', 'end', '0 0 0 0'])
  paste(kernel, fragment, 0, 1)
  expect(shown(kernel)).toEqual(start)

  const moved = rangeIn(kernel, 0, 1, 1 + length)
  const again = captureClipboardFragment(kernel.document, moved)!
  run(kernel, [
    ...takeOutCommands(kernel.document, again, [{ type: 'text.delete', range: moved }]),
    { type: 'fragment.insert', at: { blockId: ids(kernel)[1]!, offset: 3 }, fragment: again },
  ])
  expect(shown(kernel)).toEqual(['xy', `end${said}`, records])

  paste(kernel, again, 0, 0)
  const [copied, , both] = shown(kernel)
  const isNamed = said.startsWith('<')
  expect(copied).toBe(isNamed ? 'bcxy' : `${said}xy`)
  expect(both).toBe(records.replace('1', '2'))

  const other = open('other')
  paste(other, { ...again, ...looksOfBlocks(kernel.document, again.blocks) }, 0, 0)
  expect(shown(other)).toEqual([`${said}other`, records])
  other.save()
})
