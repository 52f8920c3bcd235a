/*
 * Tests the plugin as a host uses it, with no editor on screen: which sources it accepts, how a
 * document is opened, changed, exported and cloned, and how AI commands answer or fail. The open
 * helper makes a fresh plugin and session from a source and returns a run function that executes
 * commands on it. Sessions it opens are gathered in a shared list and closed after each test.
 */
import { afterEach, describe, expect, it } from 'vitest'
import { createMemoryAiHost, type AiTransferAdapter } from '@/core/ai'
import type { ArtifactOpenRequest } from '@/core/artifacts'
import {
  createMarkdownArtifactPlugin,
  type MarkdownArtifactSession,
  type MarkdownPluginOptions,
} from './artifact-plugin'

const opened: MarkdownArtifactSession[] = []
afterEach(() => {
  // splice empties the list while handing over its sessions, so none is closed a second time after
  // the next test.
  for (const session of opened.splice(0)) void session.close()
})

/**
 * The third argument is spread over the request after the source, for cases that need an id, a
 * saved state or an access mode.
 */
async function open(source: ArtifactOpenRequest['source'], options: MarkdownPluginOptions = {}, request = {}) {
  const plugin = createMarkdownArtifactPlugin(options)
  const session = (await plugin.open({ source, ...request }, {})) as MarkdownArtifactSession
  opened.push(session)
  // Accepts a string as base revision so that a test can send one of the wrong type.
  const run = (commands: object[], baseRevision?: number | string) =>
    session.execute!({ commands: commands as never, baseRevision })
  return { session, run }
}

// A web page is recognised behind leading spaces, but htmlx is a different tag name. Tabs and line
// breaks are allowed, other control characters are not. The two bytes are not valid UTF-8, so
// strict decoding throws, and an undefined source decodes to an empty text; both end in false.
it.each([
  ['# One line', true],
  ['  <!DOCTYPE html><p>', false],
  ['<htmlx>', true],
  ['', false],
  ['%PDF-1.7', false],
  ['a\0b', false],
  ['a\tb\r\nc', true],
  [new Uint8Array([0xc3, 0x28]), false],
  [undefined, false],
])('takes %j for Markdown: %s', async (source, expected) => {
  expect(await createMarkdownArtifactPlugin().canOpen!({ source })).toBe(expected)
})

it('opens, changes and exports a document without an editor', async () => {
  const { session, run } = await open('# A', {}, { artifactId: 'x' })
  expect([session.artifactId, session.getState()]).toEqual(['x', { revision: 0, dirty: false, readonly: false }])
  // Offset 3 is the end of the text, which becomes # Ab.
  const write = { type: 'insertText', offset: 3, text: 'b' }
  expect(await run([write], 0)).toMatchObject({ revision: 1, wrote: true, noop: false })
  // A revision that is not a number is dropped before it reaches the service, so the write fails
  // as one without a revision. The next line sends a number that is out of date and gets a
  // conflict.
  await expect(run([write], '1')).rejects.toThrow('Markdown writes require the latest baseRevision.')
  await expect(run([write], 0)).rejects.toMatchObject({ code: 'RevisionConflict' })
  // Spaces and capitals in the format name don't matter.
  const file = await session.export({ format: ' MD ' })
  expect([await file.text(), file.type]).toEqual(['# Ab', 'text/markdown;charset=utf-8'])
  await expect(session.export({ format: 'pdf' })).rejects.toMatchObject({ code: 'conversion-unsupported' })
  // These bytes are not valid UTF-8. A document that nobody has changed must leave with the very
  // bytes it came in with.
  const chinese = new Uint8Array([0xd6, 0xd0, 0xce, 0xc4, 0xb5, 0xc4, 0xce, 0xc4, 0xd5, 0xc2])
  const old = await (await open(chinese)).session.export()
  expect(new Uint8Array(await old.arrayBuffer())).toEqual(chinese)
  // The saved state wins over the source, so the copy holds the changed text and not other.
  const copy = await open('other', {}, { sessionState: session.serializeState(), access: 'read' })
  expect(await (await copy.session.export()).text()).toBe('# Ab')
  await expect(copy.run([write], 0)).rejects.toMatchObject({ code: 'ReadOnly' })
  await expect(createMarkdownArtifactPlugin().open({}, {})).rejects.toThrow('Markdown source is required.')
})

describe('AI commands', () => {
  const selection = { plainText: 'one\ntwo' }
  // The adapter captures a fixed selection and declines to insert it, which keeps the document at
  // revision 0.
  const adapter: AiTransferAdapter = {
    capture: () => ({ payload: selection }),
    accept: () => ['text/plain'],
    insert: () => ({ inserted: false }),
  }
  const store = createMemoryAiHost().servicesFor('a').aiContentTransfer

  it('move content, each alone and at the current revision', async () => {
    const { run } = await open('abc', { transfer: { store, adapter } })
    const capture = { type: 'content.transfer.capture', baseRevision: 0 }
    const { result } = await run([capture])
    const [{ handle }] = (result as { values: [{ handle: string }] }).values
    // Nothing was inserted, so the revision stands still and the answer is a noop. The failures
    // below rely on that, as their messages name revision 0.
    expect(await run([{ type: 'content.transfer.insert', handle }], 0)).toMatchObject({ noop: true })
    const current = 'content.transfer.capture must carry the current revision; the document is at 0.'
    // Each entry holds the commands, the base revision of the call, and the expected code and
    // message. The same capture command with a wrong revision is a conflict, but without one it is
    // an invalid argument.
    const failures: [object[], number | undefined, string, string][] = [
      [
        [capture, { type: 'selection.get' }],
        undefined,
        'InvalidArgument',
        'content.transfer.capture must be called alone.',
      ],
      [[{ ...capture, baseRevision: 3 }], undefined, 'RevisionConflict', current],
      [[{ type: 'content.transfer.capture' }], undefined, 'InvalidArgument', current],
      [
        [{ type: 'content.transfer.insert', handle }],
        undefined,
        'InvalidArgument',
        'content.transfer.insert requires baseRevision 0.',
      ],
      [
        [{ type: 'content.transfer.insert', handle, offset: 1 }],
        0,
        'InvalidArgument',
        'content.transfer.insert.offset is not a known field. Allowed: handle, type',
      ],
      [
        [{ type: 'content.transfer.insert', handle: 'x' }],
        0,
        'ResourceNotFound',
        'The transfer handle is unknown or has expired. Capture the content again.',
      ],
    ]
    for (const [commands, base, code, message] of failures) {
      await expect(run(commands, base)).rejects.toMatchObject({ code, message })
    }
    // Without a transfer store and adapter in the options, the command is known but can't be
    // carried out.
    await expect((await open('')).run([capture])).rejects.toMatchObject({ code: 'NotSupported' })
  })

  it('reveal a place inside the text', async () => {
    // The callback answers true only if it receives the range already cut to the three characters
    // of the text.
    const { run } = await open('abc', { reveal: ({ range }) => range.end === 3 })
    const { result } = await run([{ type: 'view.reveal', locator: { range: { start: 1, end: 99 } } }])
    expect(result).toMatchObject({
      values: [{ revealed: true, location: { locator: { range: { start: 1, end: 3 } } } }],
    })
    // This host can't reveal anything either, but commands are validated before they run, so the
    // locator is what the error names.
    await expect((await open('')).run([{ type: 'view.reveal' }])).rejects.toThrow('view.reveal locator is required.')
  })

  it('are listed alike in the manifest and in an answer', async () => {
    const { session, run } = await open('')
    const listed = session.getCommandManifest!()
    expect((await run([{ type: 'manifest.get' }])).result).toMatchObject({ values: [listed] })
  })

  it('answer long documents through the host', async () => {
    // The letter takes two bytes in UTF-8, so the whole text makes 180,000 bytes, far above the
    // default budget of 32,768, and no store is given to keep it. Without a limit of its own, the
    // second read stops at 8000 characters, about 16,000 bytes, and says where to go on.
    const { run } = await open('ü'.repeat(90_000))
    const whole = { type: 'document.get', maxCharacters: 100_000 }
    await expect(run([whole])).rejects.toMatchObject({ code: 'ResourceDeliveryUnavailable' })
    expect(await run([{ type: 'document.get' }])).toMatchObject({
      result: { values: [{ truncated: true, nextStart: 8000 }] },
    })
  })
})
