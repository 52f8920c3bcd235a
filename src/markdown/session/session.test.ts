/*
 * Drives a session through its public calls, from start-up to disposal, with the kernel it loads
 * by itself. Most tests get their session from one helper, which also notes what subscribers hear,
 * so a test can check both the text and the silence after a call that changed nothing. Sessions
 * gather in a shared list that is emptied after each test. The cases run from edits and refused
 * calls through the time before the kernel is there to competing loads and the bytes of a saved
 * file.
 */
import { afterEach, describe, expect, it } from 'vitest'
import type { MarkdownAction } from '../model'
import { MarkdownEditorSession, type MarkdownChangeRecord, type MarkdownSessionOptions } from './session'

const sessions: MarkdownEditorSession[] = []
afterEach(() => {
  // Taking the entries out of the list keeps a later test from disposing of them again.
  for (const session of sessions.splice(0)) session.dispose()
})

async function start(options: MarkdownSessionOptions = {}) {
  const session = new MarkdownEditorSession(options)
  sessions.push(session)
  const heard: string[] = []
  // A record becomes origin, revision and number of changes: `user 1 2` is a user's step that led
  // to revision 1 with two changes.
  session.subscribe(({ origin, document, changes }: MarkdownChangeRecord) =>
    heard.push(`${origin} ${document.revision} ${changes.length}`),
  )
  // Until then `apply` would throw `NotReady`.
  await session.ready()
  return { session, heard }
}

const insert = (text: string, offset = 0): MarkdownAction => ({ type: 'insertText', offset, text })

it('tells its subscribers of every change, and only of changes', async () => {
  const { session, heard } = await start({ content: 'a' })
  session.apply([insert('b'), insert('c')], { origin: 'user' })
  // An empty insertion leaves the revision as it is, so nobody is told.
  session.apply(insert(''))
  session.preview(insert('x'))
  session.undo()
  // Both insertions were one step, which the first undo took back. This one finds nothing and
  // stays silent.
  session.undo()
  session.redo()
  await session.open('new')
  // Revisions only go up: 1 for the edit, 2 for the undo, 3 for the redo, 4 for the load and 5 for
  // this.
  expect(session.executeKernel([insert('x')], session.getDocument().revision)).toMatchObject({ revision: 5 })
  expect(heard).toEqual(['user 1 2', 'undo 2 0', 'redo 3 0', 'open 4 0', 'ai 5 1'])
  expect([session.getDocument().content, session.canUndo(), session.canRedo()]).toEqual(['xnew', true, false])
})

// Text that isn't yet the block asked for is turned into it. Cells parted by tabs become a table,
// where the `|` inside `a|b` gets a backslash; `-a` has no blank behind its dash, so it counts as
// words and gets a mark of its own.
it.each([
  ['table', '| a | b |\n|---|:-:|\n| 1 | 2 |', '| a | b |\n|---|:-:|\n| 1 | 2 |'],
  ['table', 'a | b\n-- | --', 'a | b\n-- | --'],
  ['table', 'a|b\tc\n-\t1', '| a\\|b | c |\n| --- | --- |\n| - | 1 |'],
  ['bullet-list', '- a\n  - b\n', '- a\n  - b'],
  ['bullet-list', '-a\nb', '- -a\n- b'],
  ['ordered-list', '1. a\n2. b', '1. a\n2. b'],
  ['quote', '> a\n> b', '> a\n> b'],
  ['heading', '### a', '### a'],
  ['code', '- a', '```\n- a\n```'],
] as const)('a %s that is given as Markdown stays as it is: %j', async (block, text, expected) => {
  const { session } = await start({ content: '' })
  session.apply({ type: 'insertBlock', offset: 0, block, text })
  expect(session.getDocument().content).toBe(expected)
})

describe('a refused call changes nothing', () => {
  it.each([
    [[], {}, 'LimitExceeded', 'Markdown transactions require 1–2 actions.'],
    [[insert(''), insert(''), insert('')], {}, 'LimitExceeded', 'Markdown transactions require 1–2 actions.'],
    [insert('x'), { expectedRevision: 3 }, 'RevisionConflict', 'Markdown document revision does not match.'],
    [
      { type: 'formatText', range: { start: 0, end: 1 }, mark: 'link' },
      {},
      'InvalidArgument',
      'formatText with mark=link requires href.',
    ],
    [
      { type: 'formatText', range: { start: 0, end: 1 }, mark: 'underline' },
      {},
      'InvalidArgument',
      'Unsupported Markdown text mark: underline',
    ],
    [{ type: 'insertBlock', offset: 0, block: 'image' }, {}, 'InvalidArgument', 'Unsupported Markdown block: image'],
    [{ type: 'paint' }, {}, 'InvalidArgument', 'Unknown Markdown action type: paint'],
    [insert('x', 9), {}, 'InvalidArgument', 'The offset lies outside the text, which has 1 characters.'],
  ])('%#', async (actions, options, code, message) => {
    // The limit of 2.7 is cut to 2, the number in the message, so three actions are one too many.
    const { session, heard } = await start({ content: 'a', maxActionsPerTransaction: 2.7 })
    expect(() => session.apply(actions as MarkdownAction[], options)).toThrow(
      expect.objectContaining({ code, message }),
    )
    expect([session.getDocument().content, heard]).toEqual(['a', []])
  })

  it('as in a read-only document, which can still be loaded and tried', async () => {
    // A history limit below one is raised to 1.
    const { session, heard } = await start({ readonly: true, historyLimit: -3 })
    expect(() => session.apply(insert('x'))).toThrow(expect.objectContaining({ code: 'ReadOnly' }))
    // A preview skips the read-only check, and `null` asks for no particular revision, just like
    // leaving it out.
    expect(session.preview(insert('x'), { expectedRevision: null }).document.content).toBe('x')
    await session.open('b')
    expect([session.getDocument().content, heard, session.historyLimit]).toEqual(['b', ['open 1 0'], 1])
    session.setReadonly(false)
    // The preview's `x` was never kept: this one stands before the loaded `b`.
    expect(session.apply(insert('x')).document.content).toBe('xb')
  })
})

describe('while it starts', () => {
  it('takes a selection, and nothing else', async () => {
    // Built without the helper, which would wait for the kernel.
    const session = new MarkdownEditorSession({ content: 'abc' })
    sessions.push(session)
    // In a text of three characters 9 becomes 3, and the two ends are put in order.
    expect(session.setSelection({ start: 9, end: 1 })).toEqual({ start: 1, end: 3, direction: 'none' })
    expect(() => session.apply(insert('x'))).toThrow(expect.objectContaining({ code: 'NotReady' }))
    expect([session.canUndo(), session.kernelManifest(), session.getDocument().content]).toEqual([
      false,
      undefined,
      'abc',
    ])
    await session.ready()
    // The kernel was given the early selection when it started: an insertion at its end, 3,
    // stretches it from 1–3 to 1–4.
    expect(session.apply(insert('x', 3), { origin: 'user' }).selection).toMatchObject({ start: 1, end: 4 })
  })

  it('can be given up', async () => {
    const reason = new Error('closed')
    const session = new MarkdownEditorSession({ signal: AbortSignal.abort(reason) })
    await expect(session.ready()).rejects.toBe(reason)
    // A load waits for the start, so it fails for the same reason.
    await expect(session.open('x')).rejects.toBe(reason)
  })
})

it('loads the latest of several texts', async () => {
  const { session } = await start()
  const slow = new Blob(['slow'])
  // Both calls take their number before either goes on, so the first is outdated whichever is read
  // sooner.
  await Promise.all([session.open(slow), session.open('fast')])
  expect(session.getDocument().content).toBe('fast')
  await expect(session.open(5 as never)).rejects.toThrow('Markdown source must be a ')
  await expect(session.open('x', { signal: AbortSignal.abort() })).rejects.toMatchObject({ name: 'AbortError' })
  expect(session.getDocument().content).toBe('fast')
})

describe('saving', () => {
  const mark = [0xef, 0xbb, 0xbf]
  it.each([
    ['UTF-8', [...new TextEncoder().encode('# a \r\n\t中  ')]],
    ['UTF-8 with its mark', [...mark, 0x61, 0x0d]],
    ['GB18030', [0xd6, 0xd0, 0xce, 0xc4, 0xb5, 0xc4, 0xce, 0xc4, 0xd5, 0xc2]],
    ['UTF-16', [0xfe, 0xff, 0, 0x61]],
  ])('keeps a file in %s as it is', async (_, bytes) => {
    const { session } = await start()
    await session.open(new Uint8Array(bytes))
    expect([...session.exportBytes()]).toEqual(bytes)
    session.apply(insert('x'))
    // After an edit and its undo the text is the same again, and so must be the bytes.
    session.undo()
    expect([...session.exportBytes()]).toEqual(bytes)
  })

  it('loses no character that an old encoding lacks', async () => {
    const { session } = await start()
    await session.open(new Uint8Array([0x43, 0x61, 0x66, 0xe9, 0x20, 0x61, 0x75, 0x20, 0x6c, 0x61, 0x69, 0x74]))
    expect(session.getDocument().content).toBe('Café au lait')
    session.apply(insert('中'))
    // The old encoding has no place for `中`, so the whole file turns into UTF-8 with a mark in
    // front.
    expect([...session.exportBytes()]).toEqual([...mark, ...new TextEncoder().encode('中Café au lait')])
  })
})
