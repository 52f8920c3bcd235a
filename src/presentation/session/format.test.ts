/*
 * Checks that a presentation session can be closed, kept and taken up again, and that a new
 * presentation follows the language it is begun in. Kept state goes through JSON text before it is
 * used, so whatever JSON can't carry would be lost here, too. There are two ways back: without a
 * source the kept file is opened, and with one the editor's steps are restored over it.
 */
import { expect, test } from 'vitest'
import { Deck } from '@/kernels/pptx/kernel.fixture'
import { documentText } from './document-text'
import { createPptxArtifactPlugin } from './format'
import { createPptx, openPptxEditing } from './opening'
import { applyEditorActions } from './session'

test('a session goes on from what was kept of an earlier one', async () => {
  const plugin = createPptxArtifactPlugin()
  const first = await plugin.create!({ format: 'pptx', artifactId: 'talk' } as never, undefined as never)
  const command = { type: 'addTextBox', slideId: '256', text: 'Ships' }
  const written = await first.execute!({ commands: [command], baseRevision: 0, diagnostics: true } as never)
  expect(written).toMatchObject({ wrote: true, result: { diagnostics: [{ slideId: '256' }] } })
  // This has to come before close, which disposes the session that serializeState reads.
  const sessionState = JSON.parse(JSON.stringify((first as never as { serializeState(): object }).serializeState()))
  await first.close()

  // With no source, the snapshot of steps has no file to go over, so open takes the Base64
  // presentation instead.
  const next = await plugin.open({ format: 'pptx', artifactId: 'talk', sessionState } as never, undefined as never)
  const { result } = await next.execute!({ commands: [{ type: 'findText', query: 'ships' }] } as never)
  expect(result).toMatchObject({ values: [{ total: 1 }] })
  // The kept state alone makes the session dirty, even at revision 0.
  expect(next.getState()).toMatchObject({ dirty: true })
  await next.close()
})

test('a session goes on from an editor’s steps over the file that it began with', async () => {
  const source = Deck.create().kernel.save()
  // The session gets a copy, because the same bytes are opened again below.
  const session = await openPptxEditing(source.slice(), { id: 'talk' })
  const [slide] = session.peekDocument().slides
  applyEditorActions(session, [{ type: 'addTextBox', slideId: slide!.id, text: 'Ships' }])
  const editor = JSON.parse(JSON.stringify(session.snapshot()))
  expect(documentText(session.peekDocument())).toContain('Slides: 2\nSlide size: 960 x 540')
  session.dispose()

  // Without that file, what was kept is opened like one.
  const alone = await openPptxEditing(new TextEncoder().encode(JSON.stringify(editor)))
  expect(alone.peekDocument()).toEqual(editor.document)
  const rewritten = await openPptxEditing(alone.saveBytes().bytes)
  expect(JSON.stringify(rewritten.peekDocument().slides)).toContain('Ships')
  expect(rewritten.peekDocument().slides).toHaveLength(2)
  for (const one of [alone, rewritten]) one.dispose()

  const plugin = createPptxArtifactPlugin()
  const open = (sessionState: object) =>
    plugin.open({ format: 'pptx', source, sessionState } as never, undefined as never)
  // This state has neither version nor presentation; together with a source, the snapshot is
  // enough.
  const next = await open({ editor })
  const { result } = await next.execute!({ commands: [{ type: 'findText', query: 'ships' }] } as never)
  expect(result).toMatchObject({ values: [{ total: 1 }] })
  const saved = await openPptxEditing(await ((await next.export!({} as never)) as Blob).arrayBuffer())
  expect(saved.peekDocument().slides[0]!.elements).toHaveLength(3)
  saved.dispose()
  await next.close()

  // The log now names another deck than the snapshot's base, and open rejects instead of falling
  // back to the bare file.
  const log = { ...editor.log, baseDocumentId: 'other' }
  await expect(open({ editor: { ...editor, log } })).rejects.toThrow(
    'Editor session snapshot log baseDocumentId must match baseDocument id',
  )
})

test('a presentation that is begun in Chinese has Chinese layouts', async () => {
  const session = await openPptxEditing(await createPptx({}, 'zh-CN'))
  const { layouts, theme } = session.peekDocument()
  expect([layouts![0]!.name, theme?.minorFont?.ea]).toEqual(['标题幻灯片', '等线'])
})

test('texts of a presentation that is begun in Britain are British', async () => {
  const session = await openPptxEditing(await createPptx({}, 'en-GB'))
  const [title] = session.peekDocument().slides[0]!.elements
  // If the first element is missing or no text, the expression is false, which fails the test as
  // well.
  expect(title?.type === 'text' && title.paragraphs[0]!.endRunStyle?.language).toBe('en-GB')
})
