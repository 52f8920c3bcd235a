/*
 * Tests the Markdown kernel from outside, through the same requests that an editor or an AI
 * application would send. They cover how edits change text and selection, how undo and redo group
 * and reorder steps, whether files keep their bytes, and what AI commands return or refuse. Most
 * build a fresh kernel with `open`, so they share no state. Texts with marks for the selection let
 * one string state both the content and the place expected.
 */
import { describe, expect, it, vi } from 'vitest'
import { OfficeKernelInstance } from '@/core/kernels'
import { markdownCommands, type ApplyAnswer, type MarkdownAction, type MarkdownSelection } from '@/markdown/model'
import { createKernel } from './index'

/**
 * A string is opened as text that was decoded before, bytes as a file whose encoding has yet to be
 * found. `configuration` is spread last, so a test can override either setting.
 */
function open(content: string | Uint8Array, configuration = {}) {
  const kernel = OfficeKernelInstance.from(createKernel)
  const isText = typeof content === 'string'
  kernel.request({ op: 'configure', documentId: 'd', decodedContent: isText, ...configuration })
  kernel.open(isText ? new TextEncoder().encode(content) : content)
  const select = (selection: Partial<MarkdownSelection>) => kernel.request({ op: 'selection', selection })
  // `more` comes after the limits, so a test can lower them; otherwise 100 actions and 100 steps
  // are far more than these tests use.
  const apply = (actions: readonly MarkdownAction[], options = {}, more = {}) =>
    kernel.request<ApplyAnswer>({ op: 'apply', actions, options, maxActions: 100, historyLimit: 100, ...more })
  const state = () => kernel.request<{ selection: MarkdownSelection; revision: number }>({ op: 'state' })
  const text = () => kernel.request<{ content: string }>({ op: 'snapshot' }).content
  return { kernel, select, apply, state, text }
}

/** The text with its selection between ⟦ and ⟧. */
function show(content: string, { start, end }: { start: number; end: number }) {
  return `${content.slice(0, start)}⟦${content.slice(start, end)}⟧${content.slice(end)}`
}

function edit(marked: string, make: (range: { start: number; end: number }) => MarkdownAction) {
  const start = marked.indexOf('⟦')
  // One less, because the opening mark takes up a place itself. In 'a ⟦word⟧.' the marks stand at
  // 2 and 7, and the word is at 2 to 6 once they are removed.
  const end = marked.indexOf('⟧') - 1
  const document = open(marked.replace(/[⟦⟧]/g, ''))
  const { document: after, selection } = document.apply([make({ start, end })], { selection: { start, end } })
  return show(after.content, selection)
}

describe('edits', () => {
  const format = (mark: string, href?: string) => (range: object) =>
    ({ type: 'formatText', range, mark, href }) as never
  // Marks hug the words: outer spaces stay outside, and each paragraph, list item and table cell
  // gets a pair of its own. Front matter, fenced code and link definitions stay as they are. The
  // selection keeps to the words, except that a link leaves the caret behind it.
  it.each([
    ['a ⟦word⟧.', format('bold'), 'a **⟦word⟧**.'],
    ['a⟦ word ⟧b', format('italic'), 'a *⟦word⟧* b'],
    ['⟦⟧', format('strikethrough'), '~~⟦⟧~~'],
    ['⟦one\r\n\r\ntwo ⟧', format('bold'), '**⟦one**\r\n\r\n**two⟧** '],
    [
      '⟦# A #\n\n- [ ] b\n- c\n  d\n\n> e\n\nF\n---⟧',
      format('bold'),
      '# **⟦A** #\n\n- [ ] **b**\n- **c\n  d**\n\n> **e**\n\n**F⟧**\n---',
    ],
    ['⟦a | b\n- | -\nc\\|d |⟧', format('italic'), '*⟦a* | *b*\n- | -\n*c\\|d⟧* |'],
    [
      '⟦---\nx: y\n---\n```\n# a\n```\n[a]: b\n1. c⟧',
      format('bold'),
      '---\nx: y\n---\n```\n# a\n```\n[a]: b\n1. **⟦c⟧**',
    ],
    ['a ⟦- b⟧', format('bold'), 'a **⟦- b⟧**'],
    ['⟦a`b``⟧', format('code'), '``` ⟦a`b``⟧ ```'],
    ['⟦x⟧', format('link', 'a b(c'), '[x](<a b(c>)⟦⟧'],
    ['⟦x⟧', format('link', 'http://a/(b)'), '[x](http://a/(b))⟦⟧'],
    ['a⟦b⟧c', (range: object) => ({ type: 'wrapText', range, before: '<u>', after: '</u>' }) as never, 'a<u>⟦b⟧</u>c'],
    ['a⟦b⟧c', (range: object) => ({ type: 'replaceText', range, text: 'xyz' }) as never, 'axyz⟦⟧c'],
    ['ab⟦⟧', () => ({ type: 'insertText', offset: 0, text: 'x' }) as never, 'xab⟦⟧'],
  ])('%s becomes %s', (before, make, after) => expect(edit(before, make)).toBe(after))

  const block =
    (kind: string, more = {}) =>
    ({ start }: { start: number }) =>
      ({ type: 'insertBlock', offset: start, block: kind, ...more }) as never
  // A block is set apart by blank lines, added just where they are lacking, with the line breaks
  // of the document. A level of 9 ends up as 6, a pipe in a cell is escaped, and code that holds
  // three backticks gets a fence of four.
  it.each([
    ['⟦⟧', block('heading'), '## Heading⟦⟧'],
    ['one⟦⟧two', block('heading', { text: 'A\nB', level: 9 }), 'one\n\n###### A B⟦⟧\n\ntwo'],
    ['one\r\n⟦⟧two', block('bullet-list', { text: 'a\nb' }), 'one\r\n\r\n- a\r\n- b⟦⟧\r\n\r\ntwo'],
    ['one\n\n⟦⟧\n\ntwo', block('ordered-list', { text: 'a\nb' }), 'one\n\n1. a\n2. b⟦⟧\n\ntwo'],
    ['one\n⟦⟧', block('quote', { text: 'a\n\nb' }), 'one\n\n> a\n> \n> b⟦⟧'],
    ['⟦⟧\ntwo', block('code', { text: 'a\n```', language: 'js' }), '````js\na\n```⟦⟧\n````\n\ntwo'],
    ['⟦⟧', block('table'), '| ⟦Column 1⟧ | Column 2 |\n| --- | --- |\n|  |  |'],
    ['⟦⟧', block('table', { text: 'a|b\tc\nd' }), '| a\\|b | c |\n| --- | --- |\n| d |  |⟦⟧'],
    ['one\n   \n⟦⟧two', block('horizontal-rule', { text: 'x' }), 'one\n   \n---⟦⟧\n\ntwo'],
  ])('a block in %j', (before, make, after) => expect(edit(before, make)).toBe(after))

  it('all happen or none', () => {
    const { apply, text, state } = open('abc')
    const insert = (offset: number): MarkdownAction => ({ type: 'insertText', offset, text: 'x' })
    // The first insert leaves 4 letters, so offset 5 lies outside and the second action fails. Its
    // index, 1, must show up in the details.
    expect(() => apply([insert(3), insert(5)])).toThrow(
      expect.objectContaining({ code: 'InvalidArgument', details: { commandIndex: 1, path: 'actions[1].offset' } }),
    )
    expect(() => apply([insert(0)], { expectedRevision: 4 })).toThrow(
      expect.objectContaining({ code: 'RevisionConflict' }),
    )
    // The first action of the failed batch was fine by itself, yet nothing of it may remain.
    expect([text(), state().revision]).toEqual(['abc', 0])
    // Offset 4 exists only because the first insert made the text longer, so this also shows that
    // the actions build on each other.
    const { changes, document } = apply([insert(3), insert(4)], { dryRun: true })
    expect([document.content, document.revision, text()]).toEqual(['abcxx', 1, 'abc'])
    expect(changes[1]).toMatchObject({
      rangeBefore: { start: 4, end: 4 },
      rangeAfter: { start: 4, end: 5 },
      insertedText: 'x',
    })
    // The second action takes back the first within the same batch. The text ends as it began, so
    // the revision must not move.
    apply([insert(3), { type: 'deleteText', range: { start: 3, end: 4 } }])
    expect(state().revision).toBe(0)
  })

  // Both faces begin with the same UTF-16 unit and differ in the second. Replacing 1 to 2 leaves
  // half a character for a moment, which must be neither refused nor repaired.
  it('may split a character that is exchanged for its neighbour', () => {
    const { apply, text } = open('😀')
    apply([{ type: 'replaceText', range: { start: 1, end: 2 }, text: '\ude01' }])
    expect(text()).toBe('😁')
  })

  it('are refused in a read-only document, which still loads and tries', () => {
    const { apply, kernel, text } = open('a', { readonly: true })
    const actions: MarkdownAction[] = [{ type: 'setContent', content: 'b' }]
    expect(() => apply(actions)).toThrow(expect.objectContaining({ code: 'ReadOnly' }))
    expect(apply(actions, { dryRun: true }).document.content).toBe('b')
    // Loading is no edit, so read-only doesn't stop it. The revision becomes 1 because 'c' differs
    // from the text before.
    expect(kernel.request({ op: 'editorOpen', content: 'c' })).toMatchObject({ revision: 1, content: 'c' })
    expect(text()).toBe('c')
  })
})

describe('history', () => {
  it('takes typing back in runs, with the selection', () => {
    // The history takes the time from the clock when none is given, so the clock must stand still
    // here for the pause to be exact.
    vi.useFakeTimers()
    const { apply, kernel, text, state } = open('')
    const type = (letters: string, at: number, origin = 'user') => {
      for (const [index, letter] of [...letters].entries()) {
        // The selection before each letter is sent along, because undo puts back the one from
        // before the first letter of a run.
        apply([{ type: 'insertText', offset: at + index, text: letter }], { selection: { start: at + index }, origin })
      }
    }
    type('one', 0)
    // Deletes the 'e' that ends the run at 3, so it joins that run: one undo later takes back
    // 'one' and the deletion together.
    apply([{ type: 'deleteText', range: { start: 2, end: 3 } }], { origin: 'user' })
    // One millisecond more than a run may pause. 'two' starts right where the run ended, so the
    // pause alone makes it a new step.
    vi.advanceTimersByTime(1001)
    type('two', 2)
    // A line break never joins a run and ends the one before it. 'x' then starts a step of its
    // own, and so does 'y', which doesn't come from the user.
    type('\n', 5)
    type('x', 0)
    type('y', 1, 'api')
    vi.useRealTimers()
    // Three letters, one deletion, three more letters, then the line break, 'x' and 'y': ten
    // changes, though they make just five steps.
    expect(state().revision).toBe(10)
    const back = () => (kernel.request({ op: 'undo' }) ? show(text(), state().selection) : 'nothing')
    expect(Array.from({ length: 6 }, back)).toEqual(['x⟦⟧ontwo\n', '⟦⟧ontwo\n', 'ontwo⟦⟧', 'on⟦⟧', '⟦⟧', 'nothing'])
    for (let step = 0; step < 5; step++) expect(kernel.request({ op: 'redo' })).toBe(true)
    expect([show(text(), state().selection), kernel.request({ op: 'redo' })]).toEqual(['xy⟦⟧ontwo\n', false])
  })

  it('takes back pasted words without those typed around them', () => {
    const { apply, kernel, text } = open('')
    apply([insert(0, 'a')], person)
    // `continuesStep: false` does two things: ' b' doesn't join the 'a' that it touches, and it
    // leaves no open run, so the 'c' after it can't join either.
    apply([insert(1, ' b')], { ...person, continuesStep: false })
    apply([insert(3, 'c')], person)
    const back = () => (kernel.request({ op: 'undo' }), text())
    expect([back(), back(), back()]).toEqual(['a b', 'a', ''])
  })

  it('takes back nothing up to a text that came back after a crash', () => {
    const { apply, kernel, text } = open('old')
    // The history is cleared after this change is recorded, so the first undo takes back ' on' and
    // the second finds nothing.
    apply([{ type: 'replaceText', range: { start: 0, end: 3 }, text: 'kept' }], { beginsHistory: true })
    apply([insert(4, ' on')], person)
    const taken = [kernel.request({ op: 'undo' }), kernel.request({ op: 'undo' })]
    expect([...taken, text()]).toEqual([true, false, 'kept'])
  })

  it('takes back at once what was typed over a selection', () => {
    const { apply, kernel, text, state } = open('a long word')
    const range = { start: 2, end: 6 }
    // A single letter over a selection is no plain typing, as it deletes as well, but it opens a
    // run that ends at 3. The letters from 3 on then join it.
    apply([{ type: 'replaceText', range, text: 's' }], { ...person, selection: range })
    for (const [index, text] of [...'hort'].entries()) apply([insert(3 + index, text)], person)
    expect(text()).toBe('a short word')
    kernel.request({ op: 'undo' })
    expect(show(text(), state().selection)).toBe('a ⟦long⟧ word')
  })

  // Tests further up use these constants too. That works because their bodies run after the whole
  // `describe` callback has finished.
  const person = { origin: 'user' }
  const application = { origin: 'ai', isBesideTyping: true }
  const insert = (offset: number, text: string): MarkdownAction => ({ type: 'insertText', offset, text })

  // Each case gives the place, the write and the texts that one undo after another should show,
  // with | at the end of the selection. The whole sentence goes first although the application
  // wrote in the middle of it, unless its write lies between the letters.
  it.each<readonly [string, (text: string) => MarkdownAction, readonly string[]]>([
    ['elsewhere', () => insert(2, 'Old '), ['# Old Fair\nOpen.|', '# Fair\nOpen.|']],
    ['below', ({ length }) => insert(length, '\nBye'), ['# Fair\nOpen.|\nBye', '# Fair\nOpen.|']],
    [
      'with the whole text',
      (text) => ({ type: 'setContent', content: `A${text}\n` }),
      ['A# Fair\nOpen.|\n', '# Fair\nOpen.|'],
    ],
    [
      'above, as a block',
      () => ({ type: 'insertBlock', offset: 0, block: 'heading', text: 'New' }),
      ['## New\n\n# Fair\nOpen.|', '# Fair\nOpen.|'],
    ],
    // That rests on the sentence: the latest goes first.
    [
      'between the letters',
      ({ length }) => insert(length - 1, '~'),
      ['# Fair\nOpen. a~b|', '# Fair\nOpen. ab|', '# Fair\nOpen.|'],
    ],
  ])('takes back a whole sentence, then what an application wrote %s meanwhile', (_, write, expected) => {
    const { apply, kernel, select, text, state } = open('# Fair\nOpen.')
    const type = (letters: string) => {
      // The selection is read anew for each letter, since the application's write may have moved
      // it.
      for (const letter of letters) apply([insert(state().selection.end, letter)], person)
    }
    const look = () => `${text().slice(0, state().selection.end)}|${text().slice(state().selection.end)}`
    // Nine tries are more than there are steps. Those that find nothing give false and are
    // filtered out.
    const walk = (op: 'undo' | 'redo') =>
      Array.from({ length: 9 }, () => kernel.request({ op }) && look()).filter(Boolean)
    // 12 is the end of the text: 6 letters, a line break and 5 more.
    select({ start: 12, end: 12 })
    type(' ab')
    apply([write(text())], application)
    // The run survives a write elsewhere with its end moved along, so these letters still belong
    // to the step that ' ab' began.
    type('cd')
    const whole = look()
    expect(whole).toContain('bcd|')
    expect(walk('undo')).toEqual(expected)
    expect(walk('redo').at(-1)).toBe(whole)
  })

  it('keeps what was undone when an application writes elsewhere', () => {
    const { apply, kernel, text } = open('one\ntwo')
    apply([insert(7, ' and more')], person)
    // Position 3 is far from the end of the run at 16, so this is a second step.
    apply([insert(3, '!')], person)
    kernel.request({ op: 'undo' })
    kernel.request({ op: 'undo' })
    apply([insert(0, 'zero\n')], application)
    // The undone ' and more' belonged at 7. The five units of 'zero\n' in front move it to 12,
    // where redo now puts it.
    expect([kernel.request({ op: 'redo' }), text()]).toEqual([true, 'zero\none\ntwo and more'])
    // The '!' still waiting for its redo has moved to 8, right where the replaced range ends. It
    // can't be told apart from this write, so its step is given up.
    apply([{ type: 'replaceText', range: { start: 5, end: 8 }, text: 'ONE' }], application)
    expect([kernel.request({ op: 'redo' }), text()]).toEqual([false, 'zero\nONE\ntwo and more'])
  })

  it('always leads back to the first text, whoever wrote where', () => {
    let seed = 7
    // A fixed seed gives the same sequence in each run, so a failure can be repeated. The product
    // stays below 2^53, which keeps the arithmetic exact.
    const pick = (count: number) => (seed = (seed * 48_271) % 2_147_483_647) % count
    for (let round = 0; round < 300; round++) {
      const first = 'abc\ndef\nghi'
      const { apply, kernel, text } = open(first)
      const go = (op: 'undo' | 'redo') => {
        // The body is empty because the request does the work; it answers false once no step is
        // left.
        while (kernel.request({ op }));
        return text()
      }
      for (let step = 0; step < 12; step++) {
        const start = pick(text().length + 1)
        // At most two units are replaced, and none at all when the pick is 0 or the start is at
        // the end.
        const end = Math.min(text().length, start + pick(3))
        const written = ['', 'X', 'YZ', '\n', '\nV', 'W\n'][pick(6)]!
        const action = { type: 'replaceText', range: { start, end }, text: written } as const
        const kind = pick(6)
        // 0 is undo, 1 is redo, 2 and 3 are writes of the application, 4 and 5 those of the
        // person.
        if (kind > 1) apply([action], kind > 3 ? person : application)
        else kernel.request({ op: kind === 0 ? 'undo' : 'redo' })
      }
      // Some steps may still be undone at this point, so `last` is the text with all of them done
      // again. With 12 turns against a limit of 100, no step is dropped and undo can reach the
      // first text.
      const last = go('redo')
      expect([go('undo'), go('redo'), go('undo')]).toEqual([first, last, first])
    }
  })

  it('keeps as many steps as it may, and loses them to a new text', () => {
    const { apply, kernel } = open('')
    for (let index = 0; index < 5; index++)
      apply([{ type: 'insertText', offset: 0, text: 'x' }], {}, { historyLimit: 2 })
    // Five inserts without an origin are five steps, of which the last two are kept.
    expect([1, 2, 3].map(() => kernel.request({ op: 'undo' }))).toEqual([true, true, false])
    kernel.request({ op: 'editorOpen', content: 'new' })
    // The revision is 8 from five inserts, two undos that succeeded and one load. The third undo
    // changed nothing and doesn't count.
    expect(kernel.request({ op: 'status' })).toEqual({ canUndo: false, canRedo: false, revision: 8, readonly: false })
  })
})

describe('files', () => {
  const encode = (text: string) => new TextEncoder().encode(text)
  it.each([
    ['UTF-8 with its mark', new Uint8Array([0xef, 0xbb, 0xbf, ...encode('a  \r\n\tb\r')])],
    ['UTF-16', new Uint8Array([0xff, 0xfe, 0x61, 0, 0x2d, 0x4e])],
    ['GB18030', new Uint8Array([0xd6, 0xd0, 0xce, 0xc4, 0xb5, 0xc4, 0xce, 0xc4, 0xd5, 0xc2])],
  ])('in %s come back byte for byte', (_, bytes) => {
    const { kernel, text } = open(bytes)
    // A decoder puts this character where bytes don't fit the encoding, so finding none shows that
    // a fitting one was chosen.
    expect(text()).not.toContain('\uFFFD')
    expect(kernel.save()).toEqual(bytes)
  })

  it('that were decoded before keep even a mark inside the text', () => {
    // The mark is part of a text decoded before. It must not be dropped on opening, nor a second
    // one added on saving.
    expect(open('\uFEFFa').kernel.save()).toEqual(encode('\uFEFFa'))
  })
})

describe('AI commands', () => {
  const content = ['---', 'title: T', '---', '# One', 'Some *text* here.', '', '## One', 'More text.'].join('\n')
  // Shared by several tests of this group, which only read from it, so their order doesn't matter.
  const document = open(content)
  const read = (command: object) => document.kernel.request({ op: 'read', command })

  it('read the text and say where it stands', () => {
    const start = content.indexOf('More')
    // Both headings read 'One', so the second gets the id 'one-2'. The range counts in UTF-16
    // units, the line from 1.
    expect(read({ type: 'document.get', range: { start, end: content.length } })).toEqual({
      content: 'More text.',
      range: { start, end: content.length },
      length: content.length,
      truncated: false,
      location: { locator: { range: { start, end: content.length } }, line: 8, heading: { id: 'one-2', text: 'One' } },
    })
    expect(read({ type: 'outline.list', limit: 1 })).toMatchObject({
      headings: [{ id: 'one', level: 1, text: 'One', line: 4, range: { start: 17, end: 22 } }],
      total: 2,
      truncated: true,
      nextFrom: 1,
    })
    expect(read({ type: 'text.find', query: 'TEXT', from: 1, preview: true })).toMatchObject({
      matches: [{ line: 8, preview: { text: expect.stringContaining('More text.') } }],
      total: 2,
      truncated: false,
    })
  })

  it('read as much around the selection as asked', () => {
    const long = open('a'.repeat(500) + '😀' + 'b'.repeat(500))
    const context = long.kernel.request({
      op: 'read',
      command: { type: 'context.get', range: { start: 600, end: 700 }, maxCharacters: 256 },
    })
    expect(context).toMatchObject({ truncated: true, selectedText: 'b'.repeat(100) })
    const { beforeSelection, afterSelection } = context as Record<string, string>
    // The 100 selected letters leave 156 of the 256, which is 78 on each side.
    expect([beforeSelection!.length, afterSelection!.length]).toEqual([78, 78])
    const cut = long.kernel.request<{ beforeSelection: string }>({
      op: 'read',
      command: { type: 'context.get', range: { start: 629, end: 629 }, maxCharacters: 256 },
    })
    // Half of 256 before 629 would start at 501, in the middle of the character at 500 to 502. The
    // cut moves to 500 so that it stays whole.
    expect(cut.beforeSelection).toMatch(/^😀/u)
  })

  it('run in batches of one kind', () => {
    const { kernel, text } = open('abc')
    const run = (commands: object[], baseRevision?: number) => kernel.request({ op: 'execute', commands, baseRevision })
    const insert = { type: 'insertText', offset: 1, text: '-' }
    // Both inserts go in as one change, so the revision rises by 1, and the result tells them
    // apart by `commandIndex`.
    expect(run([insert, insert], 0)).toMatchObject({
      wrote: true,
      result: { revision: 1, noop: false, values: [{ changes: [{ commandIndex: 0 }, { insertedCharacters: 1 }] }] },
    })
    expect(text()).toBe('a--bc')
    expect(run([{ type: 'selection.get' }], 1)).toMatchObject({ wrote: false, result: { noop: true, revision: 1 } })
    // The revision is 1 by now, so a base of 0 is out of date. An unknown type counts as a read,
    // as its message shows.
    const failures: [object[], number | undefined, string][] = [
      [[], undefined, 'Markdown batches require 1–20 commands.'],
      [[insert, { type: 'selection.get' }], 1, 'Read and write commands must be executed in separate calls.'],
      [[insert], undefined, 'Markdown writes require the latest baseRevision.'],
      [[insert], 0, 'Markdown revision changed; reread context and restart pagination with the current baseRevision.'],
      [[{ ...insert, offset: -1 }], 1, 'commands[0].offset must be at least 0, received -1'],
      [[{ type: 'nothing' }], 1, 'Unsupported Markdown read command type: nothing'],
    ]
    for (const [commands, revision, message] of failures) expect(() => run(commands, revision)).toThrow(message)
  })

  it('are all listed, and in a read-only document without the edits', () => {
    const manifest = (kernel: typeof document.kernel, request = {}) =>
      kernel.request<{ commands: { type: string }[]; actions: object[]; manifestHash: string }>({
        op: 'manifest',
        request,
      })
    // These are known commands, but the kernel doesn't list them in its manifest.
    const needHost = ['content.transfer.capture', 'content.transfer.insert', 'view.reveal']
    const types = markdownCommands.map(({ type }) => type).filter((type) => !needHost.includes(type))
    expect(manifest(document.kernel).commands.map(({ type }) => type)).toEqual(types)
    // Asks for a known write and for names that don't exist, which must be reported apart: the one
    // as unavailable, the others as unknown.
    const readonly = manifest(open('', { readonly: true }).kernel, { types: ['setContent', 'x'], groups: ['y'] })
    expect(readonly).toMatchObject({
      actions: [],
      access: 'read',
      unknown: { types: ['x'], groups: ['y'], availableGroups: ['read', 'text', 'navigation'] },
      unavailable: {
        types: ['setContent'],
        reason: 'These known write commands are unavailable in a read-only Markdown session.',
      },
    })
    expect(readonly.manifestHash).not.toBe(manifest(document.kernel).manifestHash)
  })
})
