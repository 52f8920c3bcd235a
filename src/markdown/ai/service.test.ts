/*
 * Checks when an application's write must give way to a person who is writing in the same session.
 * Each test puts the caret behind some letters, sends a command through the service, and expects
 * either success or the PersonIsWriting conflict. The base revision given is the current one, so a
 * refusal can't come from a stale revision.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { MarkdownEditorSession } from '../session/session'
import { MarkdownAiCommandService } from './service'

const isWriting = { code: 'RevisionConflict', details: { reason: 'PersonIsWriting' } }
const content = 'The roof leaks.\n\nThe wall'

// The sentence being written begins at 17 and ends at 32 once the seven typed characters follow
// the 25 of the content. Deleting 17 to 31 would leave a lone d before the caret, while deleting 0
// to 17 leaves the sentence whole and merely moves it.
test.each([
  ['the sentence', { type: 'deleteText', range: { start: 17, end: 31 } }, false],
  ['the whole text', { type: 'setContent', content: 'New' }, false],
  ['what stands before it', { type: 'deleteText', range: { start: 0, end: 17 } }, true],
  ['the whole text after a pause', { type: 'setContent', content: 'The wall is old' }, true, 6000],
])('while a person goes on with a sentence, an application takes away %s', async (_, command, isDone, pause = 0) => {
  vi.useFakeTimers({ toFake: ['Date', 'performance'] })
  onTestFinished(() => void vi.useRealTimers())
  const session = new MarkdownEditorSession({ content })
  onTestFinished(() => session.dispose())
  const service = new MarkdownAiCommandService(session)
  await session.ready()
  // Origin user is what makes the service count this change as typing; it also brings the document
  // to revision 1.
  session.apply({ type: 'insertText', offset: content.length, text: ' is old' }, { origin: 'user' })
  session.setSelection({ start: 32, end: 32 })
  // The device has learnt the time.
  vi.setSystemTime(Date.now() - 3_600_000)
  // Date has just gone back an hour, but the pause is measured by performance.now(), which has to
  // run on regardless.
  vi.advanceTimersByTime(pause)
  const answer = service.executeCommands([command], { baseRevision: 1 })
  await (isDone ? expect(answer).resolves.toBeTruthy() : expect(answer).rejects.toMatchObject(isWriting))
  expect(session.getDocument().content).toBe(isDone ? 'The wall is old' : `${content} is old`)
})

test.each([
  ['in their line', 17, false],
  ['in another line', 0, true],
])(
  'while somebody looks for the right word in an input method, an application writes %s',
  async (_, offset, isDone) => {
    const session = new MarkdownEditorSession({ content: `${content} of the harbour かね` })
    onTestFinished(() => session.dispose())
    // Nothing has been typed here, so composing alone must be enough to hold back the write.
    const service = new MarkdownAiCommandService(session, { isComposing: () => true })
    await session.ready()
    const { length: end } = session.getDocument()
    session.setSelection({ start: end, end })
    const answer = service.executeCommands([{ type: 'insertText', offset, text: 'Old' }], { baseRevision: 0 })
    await (isDone ? expect(answer).resolves.toBeTruthy() : expect(answer).rejects.toMatchObject(isWriting))
  },
)

// The letter typed so far is T at the start of a line. NOTES and The pier contain a T too, but not
// one that begins a later line and ends its word; the last text has it in To, where it must be
// passed over, and at the end, where the caret may go.
test.each([
  ['NOTES', false],
  ['The pier', false],
  ['# Notes\n\nTo do\n\nT', true],
])('the first letter of a sentence is not taken for one of %j', async (text, isDone) => {
  const session = new MarkdownEditorSession({ content: '# Draft\n\n' })
  onTestFinished(() => session.dispose())
  const service = new MarkdownAiCommandService(session)
  await session.ready()
  session.apply({ type: 'insertText', offset: 9, text: 'T' }, { origin: 'user' })
  session.setSelection({ start: 10, end: 10 })
  const answer = service.executeCommands([{ type: 'setContent', content: text }], { baseRevision: 1 })
  await (isDone ? expect(answer).resolves.toBeTruthy() : expect(answer).rejects.toMatchObject(isWriting))
  // This holds after a refusal as well, because the old text and caret are then untouched.
  const { start } = session.getSelection()
  expect(session.getDocument().content.slice(0, start)).toMatch(/\n\nT$/)
})
