/*
 * Exercises the editor controller from outside: commands go in through execute or transact, and
 * the tests look at the text, selection, history, unsaved state and events that come out. Many
 * cases start from paragraphs called p1, p2 and so on; those for older forms, drawings and headers
 * hand in a document built by hand. Where the file matters, the document is saved and loaded into
 * a second controller. Offsets count letters within one paragraph, and an inline picture counts as
 * one.
 */
import { expect, test } from 'vitest'
import { OpenXmlPackage } from '@/ooxml'
import {
  contentControlText,
  controlAt,
  createBlankDocument,
  createParagraph,
  type DocxCommand,
  findParagraph,
  inlinePlainText,
  type ParagraphBlock,
  type TextNode,
  paragraphText,
  placeInControl,
  type WordDocument,
} from '@/word/model'
import type { WordEditorEvent } from './index'
import { createWordEditorController } from './index'
import { at, caret, insert, openTexts, textsOf } from './session.fixture'

// The keystrokes fall at 0, 750, 1501, 1502 and 1503. A pause of 750 still continues the step and
// 751 starts a new one; "d" goes to another paragraph, and "e" comes after a save. That makes four
// steps: "ab", "c", "d" and "e" with the "!" that follows it.
test('typing makes one step until it pauses, goes elsewhere or the document is saved; what follows of it belongs to it', async () => {
  const editor = await openTexts(['', ''])
  editor.execute(caret('p1', 0))
  let time = 0
  const type = (blockId: string, offset: number, text: string, pause: number, isBold = false) => {
    // The pause is counted from the keystroke before, so the timestamps handed to the editor are
    // sums and don't depend on the real clock.
    time += pause
    const range = { anchor: at(blockId, offset), focus: at(blockId, offset + 1) }
    // Formatting and a caret in the same transaction must not break the run of typing: "b" is bold
    // and still shares a step with "a".
    const look: DocxCommand[] = [{ type: 'text.format', range, format: { bold: true } }, caret(blockId, offset + 1)]
    editor.transact([insert(blockId, offset, text), ...(isBold ? look : [])], { timestamp: time })
  }
  type('p1', 0, 'a', 0)
  type('p1', 1, 'b', 750, true)
  type('p1', 2, 'c', 751)
  type('p2', 0, 'd', 1)
  await editor.save()
  type('p2', 1, 'e', 1)
  // Joins the step of "e" although it has another source and lands in another paragraph, so the
  // first undo below removes both.
  editor.transact([insert('p1', 3, '!')], { source: 'system', continuesStep: true })
  const states: string[] = []
  while (editor.getSnapshot().history.canUndo) {
    editor.undo()
    states.push(textsOf(editor).join('|'))
  }
  expect(states).toEqual(['abc|d', 'abc|', 'ab|', '|'])
  expect(() => editor.undo()).toThrow('There is no transaction to undo.')
  for (let step = 0; step < 4; step++) editor.redo()
  expect(textsOf(editor)).toEqual(['abc!', 'de'])
})

// Offsets leave out text whose deletion is pending. With "two " deleted, "three" lies at 4 to 9;
// once the deletion is rejected, those 4 letters count again and it lies at 8 to 13.
test.each([
  ['a caret', 9, 9, 13],
  ['selected letters', 4, 9, 8],
])('%s: the selection stays at its letters while changes before it are decided', async (_, from, to, expected) => {
  const editor = await openTexts(['One two three'])
  editor.execute({ type: 'tracking.set', enabled: true })
  editor.execute({ type: 'text.delete', range: { anchor: at('p1', 4), focus: at('p1', 8) } })
  editor.execute({ type: 'selection.set', selection: { kind: 'text', anchor: at('p1', from), focus: at('p1', to) } })
  const [{ id } = { id: '' }] = editor.getDocument().revisions
  const property = { name: 'Review', value: 'decided', category: 'custom', valueType: 'string' } as const
  // The second command touches no text. It is there so that the selection has to hold through a
  // transaction that does more than decide a change.
  editor.transact([
    { type: 'revision.reject', revisionIds: [id] },
    { type: 'document.property.set', ...property },
  ])
  const { anchor, focus } = editor.getSnapshot().selection!
  expect([anchor, focus]).toMatchObject([at('p1', expected), at('p1', 13)])
})

test('setting what is set already is no step', async () => {
  const editor = await openTexts(['One'])
  const centre = () => editor.execute({ type: 'paragraph.format', blockIds: ['p1'], format: { alignment: 'center' } })
  centre()
  const { revision } = editor.getDocument()
  centre()
  // An equal revision shows that the second call committed nothing. The single undo that follows
  // then empties the history, so no hidden step was left either.
  expect(editor.getDocument().revision).toBe(revision)
  editor.undo()
  expect(editor.getSnapshot().history.canUndo).toBe(false)
})

test('steps back leave tracking and protection as they are, and undo nothing that is protected by now', async () => {
  const editor = await openTexts(['One'])
  const protect = (enforcement: boolean) =>
    editor.execute({ type: 'document.protection.set', protection: { mode: 'comments', enforcement } })
  editor.execute(insert('p1', 3, ' two'))
  editor.undo()
  // Tracking is turned on between undo and redo. The redo must bring the text back without turning
  // tracking off again.
  editor.execute({ type: 'tracking.set', enabled: true })
  editor.redo()
  expect(textsOf(editor)).toEqual(['One two'])
  protect(true)
  // Undoing the typing would itself edit text, so it is held to the protection in force now, not
  // to the one in force when the text was typed.
  expect(() => editor.undo()).toThrow('Document protection (comments) blocks text.insert.')
  // This mode lets comments through, so adding one and taking it back both work while the older
  // text step stays blocked.
  editor.execute({ type: 'comment.add', range: { anchor: at('p1', 0), focus: at('p1', 3) }, text: 'Why?' })
  editor.undo()
  expect(editor.getDocument()).toMatchObject({
    comments: [],
    trackChanges: true,
    documentProtection: { mode: 'comments' },
  })
  protect(false)
  editor.undo()
  expect(textsOf(editor)).toEqual(['One'])
  expect(editor.getDocument()).toMatchObject({ trackChanges: true, documentProtection: { enforcement: false } })
  // The typing was the one step left: neither the tracking setting nor the changes of protection
  // had become steps of their own.
  expect(editor.getSnapshot().history.canUndo).toBe(false)
})

// The rows move the first paragraph to the end, the last one forward, and one past its neighbour,
// so that going back is tried in both directions.
test.each([
  ['p1', 'p4'],
  ['p4', 'p1'],
  ['p2', 'p3'],
])('a moved paragraph goes back also after others have worked on the document: %s behind %s', async (from, to) => {
  const editor = await openTexts(['a', 'b', 'c', 'd'])
  // An edit that isn't undoable makes no step, so the undo below takes back the move. The "!" must
  // still stand in "c!" afterwards, which rules out going back to an earlier copy of the whole
  // document.
  editor.transact([insert('p3', 1, '!')], { undoable: false })
  editor.execute({ type: 'document.blocks.move', blockIds: [from], afterBlockId: to })
  const moved = textsOf(editor)
  editor.undo()
  expect(textsOf(editor)).toEqual(['a', 'b', 'c!', 'd'])
  editor.redo()
  expect(textsOf(editor)).toEqual(moved)
})

test('a document is as unsaved as it differs from its file', async () => {
  const editor = await openTexts(['One'])
  const isDirty = () => editor.getSnapshot().dirty
  const states: boolean[] = [isDirty()]
  // Records the state after each step, so the list below reads in order: opened, caret, typed,
  // undone, redone, saved, undone, redone. After the save, it is the undo that makes the document
  // differ from its file and the redo that makes it equal again.
  const note = (step: () => unknown) => {
    step()
    states.push(isDirty())
  }
  note(() => editor.execute(caret('p1', 1)))
  note(() => editor.execute(insert('p1', 3, '!')))
  note(() => editor.undo())
  note(() => editor.redo())
  await editor.save()
  note(() => undefined)
  note(() => editor.undo())
  note(() => editor.redo())
  expect(states).toEqual([false, false, true, false, true, false, true, false])

  // The save isn't awaited before the next edit. The "x" isn't part of what was asked to be saved,
  // so finishing the save must not mark the document as saved.
  const saved = editor.save()
  editor.execute(insert('p1', 0, 'x'))
  await saved
  expect(isDirty()).toBe(true)
  // A file that couldn't be delivered doesn't count as saved: the error reaches the caller and the
  // document stays unsaved.
  await expect(editor.save({ deliver: () => Promise.reject(new Error('The disk is full.')) })).rejects.toThrow('disk')
  expect(isDirty()).toBe(true)
})

test('what is taken back while it is saved stands in the file, which the document differs from then', async () => {
  const editor = await openTexts(['One'])
  const events: string[] = []
  // The unsaved state is read at the moment of each event, since a subscriber has to find it up to
  // date already.
  editor.subscribeView(({ type }) => events.push(`${type} ${editor.getSnapshot().dirty}`))
  editor.execute(insert('p1', 3, '!'))
  const saved = editor.save()
  editor.undo()
  const reopened = createWordEditorController()
  await reopened.loadView(await saved)
  // On a slow machine, the file is begun only after the step was taken back.
  const differs = textsOf(reopened)[0] === 'One!'
  // Both outcomes are right, depending on when the file was begun. If it holds "One!", the undone
  // document differs from it and the undo's event is the last; if it holds "One", the save ends as
  // clean and its own event comes last.
  expect(events.at(-1)).toBe(differs ? 'history true' : 'saved false')
  editor.redo()
  // The redo brings back "One!", which turns the state round: clean if the file has the "!",
  // unsaved if it hasn't.
  expect(editor.getSnapshot().dirty).toBe(!differs)
})

test('a long document is saved as it stood when one asked, while people write on', async () => {
  const editor = await openTexts(Array.from({ length: 4000 }, (_, index) => `Clause ${index} binds both parties`))
  await editor.save()
  const all = { anchor: at('p1', 0), focus: at('p4000', 6) }
  // Touches all 4000 paragraphs, up to the word "Clause" in the last, so the second save has
  // changes throughout the document to write.
  editor.transact([{ type: 'text.format', range: all, format: { bold: true } }])
  const saved = editor.save()
  // Gives the save one turn before the edit, so that the late words arrive while it is under way.
  // They go into the last paragraph, where a file written from the live document would be
  // likeliest to pick them up.
  await Promise.resolve()
  editor.transact([insert('p4000', 0, 'Late: ')])
  const reopened = createWordEditorController()
  await reopened.loadView(await saved)
  const texts = textsOf(reopened)
  expect([texts.length, texts.at(-1)]).toEqual([4000, 'Clause 3999 binds both parties'])
  expect(editor.getSnapshot().dirty).toBe(true)
})

test('a refused transaction leaves nothing behind, and neither does a trial', async () => {
  const editor = await openTexts(['One'])
  const events: WordEditorEvent[] = []
  editor.subscribeView((event) => events.push(event))
  const before = editor.getDocument()
  // The first command is valid and the second names a paragraph that doesn't exist, so the
  // insertion of "x" must not outlive the failure.
  const failing = [insert('p1', 0, 'x'), insert('gone', 0, 'y')]
  expect(() => editor.transact(failing)).toThrow(expect.objectContaining({ code: 'NotFound' }))
  // A trial reports what would happen, revision 1 and the nodes affected, while the document
  // itself stays at revision 0.
  const trial = editor.execute(insert('p1', 0, 'x'), { dryRun: true })
  expect(trial).toMatchObject({
    dryRun: true,
    baseRevision: 0,
    revision: 1,
    affectedNodeIds: ['p1', expect.anything()],
  })
  // Three more grounds for refusal: a character that XML can't hold, a field that the command
  // doesn't have, and a base revision other than the current one.
  expect(() => editor.execute(insert('p1', 0, '\u0001'))).toThrow('forbidden by XML 1.0')
  expect(() => editor.execute({ ...insert('p1', 0, 'x'), colour: 'red' } as never)).toThrow('has no field colour')
  expect(() => editor.execute(insert('p1', 0, 'x'), { baseRevision: 3 })).toThrow('The document changed')
  // toBe compares identity: after the refusals and the trial it is still the same object, not an
  // equal copy. The real edit at the end then gives the first event, with the revision that the
  // trial had announced.
  expect(editor.getDocument()).toBe(before)
  expect(events).toEqual([])
  editor.execute(insert('p1', 0, 'x'))
  expect(events.map(({ type, snapshot }) => [type, snapshot.revision])).toEqual([['transaction', 1]])
})

// Each row has a mode, the options, a command and the outcome, which is either "allowed" or part
// of the error's message. All modes are enforced, "none" too.
test.each([
  ['none', undefined, insert('p1', 0, 'x'), 'allowed'],
  ['comments', undefined, insert('p1', 0, 'x'), 'Document protection (comments) blocks text.insert.'],
  ['forms', undefined, insert('p1', 0, 'x'), 'Document protection (forms) blocks text.insert.'],
  ['trackedChanges', undefined, insert('p1', 0, 'x'), 'allowed'],
  [
    'trackedChanges',
    { untracked: true },
    insert('p1', 0, 'x'),
    'records every edit; an untracked transaction is blocked',
  ],
  ['trackedChanges', undefined, { type: 'tracking.set', enabled: false } as const, 'blocks tracking.set'],
] as const)('protection %s with %o', async (mode, options, command, outcome) => {
  const editor = await openTexts(['One'])
  // Tracking is turned on first, so an allowed insertion is expected to be tracked under "none" as
  // well as under "trackedChanges".
  editor.transact([
    { type: 'tracking.set', enabled: true },
    { type: 'document.protection.set', protection: { mode, enforcement: true } },
  ])
  if (outcome !== 'allowed') expect(() => editor.execute(command, options)).toThrow(outcome)
  else expect(editor.execute(command, options).intents[0]?.tracked).toBe(true)
})

// The pairs are the offsets of anchor and focus in p2, before and after. "new " at the start of p2
// moves 1 and 2 to 5 and 6; deleting its first letter moves 1 and 3 to 0 and 2.
test.each<[string, DocxCommand, from: readonly [number, number], to: readonly [number, number]]>([
  ['text elsewhere', insert('p1', 0, 'new '), [1, 2], [1, 2]],
  ['text before it', insert('p2', 0, 'new '), [1, 2], [5, 6]],
  ['a paragraph', { type: 'paragraph.insert', after: 'p1', text: 'New' }, [1, 1], [1, 1]],
  ['a deletion before it', { type: 'text.delete', range: { anchor: at('p2', 0), focus: at('p2', 1) } }, [1, 3], [0, 2]],
])('what a person has selected stays selected when an application writes %s', async (_name, command, from, to) => {
  const editor = await openTexts(['One', 'Two'])
  const [anchor, focus] = [at('p2', from[0]), at('p2', from[1])]
  editor.execute({ type: 'selection.set', selection: { anchor, focus } })
  editor.execute(command, { source: 'ai' })
  expect(editor.getSelection()).toMatchObject({ anchor: at('p2', to[0]), focus: at('p2', to[1]) })
})

// The whole sentence is replaced at once, so the offsets alone say nothing about where the word
// went. In the first two rows the word occurs in the new sentence too and is found there; in the
// third it is gone, and the selection covers the word that took its place.
test.each([
  ['covers', 'They wear covers, which one lends', 'From May they all wear canvas covers, which one dries', 'covers'],
  ['winter', 'In winter they wear covers', 'From November on, in winter, they wear wool', 'winter'],
  ['winter', 'In winter they wear covers', 'In May they wear covers', 'May'],
])('"%s" stays selected when an application words its sentence anew', async (word, old, replacement, expected) => {
  const start = old.indexOf(word)
  // Runs each row with the selection made forwards and backwards. The last expectation compares
  // the direction as well, since sorting the offsets for the slice would hide a selection that had
  // been turned round.
  for (const ends of [[start, start + word.length] as const, [start + word.length, start] as const]) {
    const editor = await openTexts([old])
    editor.execute({ type: 'selection.set', selection: { anchor: at('p1', ends[0]), focus: at('p1', ends[1]) } })
    editor.execute({ type: 'text.replaceAll', query: old, replacement }, { source: 'ai' })
    const { anchor, focus } = editor.getSelection()!
    const [from, to] = [anchor.offset, focus.offset].toSorted((one, other) => one - other)
    expect([textsOf(editor)[0]!.slice(from, to), anchor.offset < focus.offset]).toEqual([expected, ends[0] < ends[1]])
  }
})

test('who types in a paragraph that an application takes apart and joins again stays at the same letters', async () => {
  const editor = await openTexts(['One', 'Two three', 'Four'])
  // Reads the letters between the start of the paragraph and the caret. This shows where the
  // person is even when the paragraph's id and the offset have both changed.
  const textBefore = () => {
    const { blockId, offset } = editor.getSelection()!.focus
    return paragraphText(findParagraph(editor.getDocument(), blockId)!).slice(0, offset)
  }
  editor.execute(caret('p2', 6))
  // The line break splits p2 in front of "three". The caret stood after "Two th", so it has to go
  // along into the new paragraph and stand after "th".
  editor.execute(insert('p2', 4, 'and\n'), { source: 'ai' })
  expect([textsOf(editor), textBefore()]).toEqual([['One', 'Two and', 'three', 'Four'], 'th'])
  // The id of the new paragraph was given by the editor, so it is taken from the selection that
  // now stands in it.
  const secondBlockId = editor.getSelection()!.focus.blockId
  editor.execute({ type: 'paragraph.merge', firstBlockId: 'p2', secondBlockId }, { source: 'ai' })
  expect([textsOf(editor), textBefore()]).toEqual([['One', 'Two andthree', 'Four'], 'Two andth'])
})

// In the first two rows the application changes words before the typed ones, so " Teh" and " end."
// remain one step and a single undo removes both. In the third it changes "Teh" itself, which
// parts the typing: the first undo removes just " end." and leaves "The".
test.each([
  ['words before it grow', 'One', 'A very long one', '!A very long one two.?', '!One two.?'],
  ['words before it shrink', 'One', 'I', '!I two.?', '!One two.?'],
  ['a word of it', 'Teh', 'The', '!One two. The?', '!One two. Teh?'],
])('who takes a sentence back writes on where it began, also when an application made %s', async (...row) => {
  const [, query, replacement, withoutRest, before] = row
  const editor = await openTexts(['!One two.'])
  // Types letter by letter at wherever the selection is now, so a caret that was put back wrongly
  // shows up as letters in the wrong place. The constant timestamp keeps pauses from splitting the
  // steps.
  const type = (text: string) => {
    for (const letter of text) {
      const { blockId, offset } = editor.getSelection()!.focus
      editor.transact([insert(blockId, offset, letter)], { timestamp: 0 })
    }
  }
  editor.execute(caret('p1', 9))
  type(' Teh')
  editor.execute({ type: 'text.replaceAll', query, replacement }, { source: 'ai', isBesideTyping: true })
  type(' end.')
  editor.undo()
  type('?')
  expect(textsOf(editor)).toEqual([withoutRest])
  // The first undo removes the "?" just typed and the second the application's replacement. In the
  // first row that leaves "!One two.", where the next "?" goes to the end.
  editor.undo()
  editor.undo()
  type('?')
  expect(textsOf(editor)).toEqual([before])
})

test('edits are tracked as long as protection asks for it', async () => {
  const editor = await openTexts(['One'])
  const protect = (enforcement: boolean) =>
    editor.execute({ type: 'document.protection.set', protection: { mode: 'trackedChanges', enforcement } })
  const type = () => editor.execute(insert('p1', 0, 'x')).intents[0]?.tracked
  protect(true)
  // Tracking isn't turned on by a command here. The first insertion is tracked and leaves one
  // revision because the protection demands it, and the same insertion is untracked once
  // enforcement ends.
  const whileLocked = [type(), editor.getDocument().revisions.length]
  protect(false)
  expect([...whileLocked, type()]).toEqual([true, 1, false])
})

test('a change without a mark in the format can be refused while changes are tracked', async () => {
  const editor = await openTexts(['One'])
  const newSection = { type: 'section.insert', afterBlockId: 'p1' } as const
  editor.execute({ type: 'tracking.set', enabled: true })
  const before = editor.getDocument()
  expect(() => editor.execute(newSection, { refusesUnmarked: true })).toThrow('has no mark')
  expect(editor.getDocument()).toBe(before)
  const end = { blockId: 'p1', offset: 1 }
  const select = { type: 'selection.set', selection: { anchor: end, focus: end } } as const
  // A change of selection has no mark either, but it isn't an edit, so it must not cause a refusal
  // beside a tracked insertion.
  editor.transact([insert('p1', 0, 'x'), select], { refusesUnmarked: true })
  // An untracked transaction leaves no marks anyway, so refusesUnmarked has nothing to object to
  // and the section is inserted.
  editor.execute(newSection, { untracked: true, refusesUnmarked: true })
  expect(editor.getDocument().sections).toHaveLength(2)
  // Where it may not be made anyway, nobody is asked whether it shall.
  const sectionId = editor.getDocument().sections[0]!.id
  const mark = { type: 'section.format', sectionId, format: { watermark: 'Draft' } } as const
  editor.execute({ type: 'document.protection.set', protection: { mode: 'trackedChanges', enforcement: true } })
  expect(() => editor.execute(mark, { refusesUnmarked: true })).toThrow('Document protection')
})

test('pictures, files and other documents reach the saved package', async () => {
  const editor = await openTexts(['One', ''])
  const png = Uint8Array.from(atob(DOT), (character) => character.charCodeAt(0))
  // The type and the name say EMF while the bytes are a PNG. The asset is registered by its
  // content, which also corrects the extension of the file name.
  const picture = await editor.registerMediaAsset(new Blob([png], { type: 'image/x-emf' }), { fileName: 'dot.emf' })
  expect(picture).toMatchObject({ mimeType: 'image/png', fileName: 'dot.png', intrinsicWidthPx: 1 })
  editor.execute({ type: 'picture.insert', at: at('p1', 0), assetId: picture.id })
  const other = await openTexts(['Zwei'])
  // p2 is empty, and the inserted paragraph takes its place: no empty paragraph is left in the
  // texts below.
  await editor.insertDocument(await other.save(), { at: at('p2', 0) })
  await editor.insertDocument(new Blob(['<p>Drei</p>'], { type: 'text/html' }), { at: at('p1', 4) })
  expect(textsOf(editor)).toEqual(['\ufffcOne', 'Drei', 'Zwei'])
  // A page's letters are those of the text round it.
  const page = editor.getDocument().blocks[1] as ParagraphBlock
  expect([page.format, (page.children[0] as TextNode).format]).toEqual([{}, {}])

  const reopened = createWordEditorController()
  await reopened.loadView(await editor.save())
  expect(textsOf(reopened)).toEqual(['\ufffcOne', 'Drei', 'Zwei'])
  // Loading starts afresh: nothing is unsaved, the revision is 0 and there is nothing to undo,
  // whatever was done before the save.
  expect(reopened.getSnapshot()).toMatchObject({ dirty: false, revision: 0, history: { canUndo: false } })
})

test('a document that is inserted brings the pictures in the headers of its sections', async () => {
  const source = await openTexts(['One', 'Two'])
  const picture = await source.registerMediaAsset(
    new Blob([Uint8Array.from(atob(DOT), (character) => character.charCodeAt(0))], { type: 'image/png' }),
  )
  source.execute({ type: 'section.insert', afterBlockId: 'p1' })
  const logo = { id: 'logo', type: 'inlinePicture', assetId: picture.id, widthPx: 9, heightPx: 9 } as const
  const sectionId = source.getDocument().sections[1]!.id
  const content = [{ runs: [{ type: 'object', node: logo }] }] as const
  // The header goes to the second section, so its picture is reached through that section and not
  // through the paragraphs of the text.
  source.execute({ type: 'headerFooter.set', sectionId, kind: 'header', content })
  const target = await openTexts(['Here'])
  await target.insertDocument(await source.save(), { at: at('p1', 4) })
  const saved = new OpenXmlPackage(new Uint8Array(await (await target.save()).arrayBuffer()))
  const header = saved.loadRelationships(saved.relatedPart(saved.mainPart!, 'header')!)
  // Looks into the saved package itself. The header has to have its own relationship to the image,
  // and the part that this names has to be there too, or the picture would point nowhere.
  expect(header.map(({ kind, partPath }) => [kind, saved.get(partPath!) !== undefined])).toEqual([['image', true]])
})

/**
 * Used inside test callbacks, which run after the whole module has been evaluated, so it can be
 * declared below the tests that read it.
 */
const DOT = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg=='

test('people keep their names beside their changes', async () => {
  const editor = await openTexts(['One'])
  const id = '3f2b8c1e-5a0d-4c7b-9d8e-6f1a2b3c4d5e'
  editor.setDefaultActor({ id, name: 'Ann Lee', initials: 'AL' })
  editor.transact([{ type: 'tracking.set', enabled: true }, insert('p1', 3, '!')])
  const file = await editor.save()
  const reopened = createWordEditorController()
  await reopened.loadView(file)
  const { revisions, authorIdentities } = reopened.getDocument()
  // The change itself carries the actor's id. The readable name is kept in a separate list under
  // the same id, and the two have to match again after the file is opened.
  expect(revisions).toMatchObject([{ author: id }])
  expect(authorIdentities).toMatchObject([{ actorId: id, names: [{ name: 'Ann Lee' }] }])
})

test('intents that declare something else than their commands set are refused', async () => {
  const editor = await openTexts(['One'])
  const command = insert('p1', 0, 'x')
  const intent = (...capabilityIds: string[]) => ({ capabilityIds, command })
  // The command inserts text while the declared capability is a deletion. The refusal has to come
  // before anything is applied, hence the check of the text right after it.
  expect(() => editor.dispatchSemanticIntent(intent('text.delete:range'))).toThrow()
  expect(textsOf(editor)).toEqual(['One'])
  editor.dispatchSemanticIntent(intent('text.insert:text'))
  expect(textsOf(editor)).toEqual(['xOne'])
})

test('a document that is opened again knows its nodes by the ids that they had', async () => {
  const text = (id: string, content = id) => ({ id, type: 'text', text: content, format: {} }) as const
  // The node "none" has no text and is lost on saving, so three children come back where four went
  // in. The ids must still fall on the right nodes: if they were dealt out by position alone, the
  // tab would be called "none".
  const document = createBlankDocument('Test')
  // What is empty isn't in the file.
  const children = [text('a'), text('none', ''), { id: 'stop', type: 'tab' } as const, text('c')]
  const sections = document.sections.map((section) => ({ ...section, id: 'chapter' }))
  const blocks = [{ ...createParagraph('p1'), children }]
  const first = createWordEditorController({ document: { ...document, sections, blocks } })
  await first.ready()
  const again = createWordEditorController()
  await again.loadView(await first.preview())
  // The trip through JSON shows that the identity is plain data, which can be stored apart from
  // the document.
  again.restoreSessionIdentity(JSON.parse(JSON.stringify(first.serializeIdentity())))
  const { blocks: opened, sections: pages } = again.getDocument()
  const ids = (opened as readonly ParagraphBlock[]).flatMap((block) => block.children.map(({ id }) => id))
  expect([opened[0]!.id, ids, pages.map(({ id }) => id)]).toEqual(['p1', ['a', 'stop', 'c'], ['chapter']])
})

test('where a table was cut, one writes on', async () => {
  const editor = await openTexts(['One', 'Two'])
  editor.execute({ type: 'table.insert', id: 'table', before: 'p2', rows: 1, columns: 2 })
  const place = at('table', 0)
  const selection = { kind: 'table', anchor: place, focus: place, objectIds: ['table'] } as const
  editor.execute({ type: 'selection.set', selection })
  // The selection points at the table that is being removed. It has to become a text caret in the
  // paragraph that followed, or the next keystroke would have no place to go.
  editor.execute({ type: 'table.delete', tableId: 'table' })
  expect(editor.getSelection()).toMatchObject({ kind: 'text', anchor: at('p2', 0), focus: at('p2', 0) })
})

// The field covers "Ann", offsets 6 to 9. Its end still belongs to it, so typing at 9 is allowed,
// while 12 lies within "Miss". A deletion from 0 to 9 is refused as a whole, although part of it
// lies in the field.
test.each<[what: string, command: DocxCommand, outcome: RegExp | undefined]>([
  ['its text', { type: 'text.delete', range: { anchor: at('p1', 6), focus: at('p1', 9) } }, undefined],
  ['what is typed at its end', insert('p1', 9, 'a'), undefined],
  ['its label', { type: 'text.delete', range: { anchor: at('p1', 0), focus: at('p1', 9) } }, /blocks text\.delete/],
  ['what stands behind it', insert('p1', 12, 'a'), /blocks text\.insert/],
])('in a protected form, a field takes changes of its own text only: %s', async (_, command, refused) => {
  const editor = await openTexts(['Name: Ann, Miss'])
  editor.transact([
    { type: 'contentControl.insert', range: { anchor: at('p1', 6), focus: at('p1', 9) } },
    { type: 'document.protection.set', protection: { mode: 'forms', enforcement: true } },
  ])
  if (refused) expect(() => editor.execute(command)).toThrow(refused)
  else expect(() => editor.execute(command)).not.toThrow()
})

test.each([
  ['as it is', false],
  ['as a tracked change', true],
])('what is typed at the start of a field of a protected form belongs to the field, %s', async (_, enabled) => {
  const editor = await openTexts(['Group: Choir, town'])
  editor.execute({ type: 'contentControl.insert', range: { anchor: at('p1', 7), focus: at('p1', 12) } })
  /** What stands in the field, and round it. */
  const parts = () => {
    const document = editor.getDocument()
    const text = contentControlText(document, document.contentControls[0]!)
    return [text, textsOf(editor)[0]!.replace(text, '…')]
  }
  // Without protection, text typed at the field's edge goes in front of it. The same offset under
  // protection goes into the field, because the label beside it can't be changed.
  editor.execute(insert('p1', 7, 'the '))
  expect(parts()).toEqual(['Choir', 'Group: the …, town'])
  editor.undo()
  editor.transact([
    { type: 'tracking.set', enabled },
    { type: 'document.protection.set', protection: { mode: 'forms', enforcement: true } },
  ])
  editor.execute(insert('p1', 7, 'O'))
  editor.execute(insert('p1', 8, 'ur '))
  expect(parts()).toEqual(['Our Choir', 'Group: …, town'])
  // The field begins at 7 and "Our " has four letters, so the caret stands at 11, behind what was
  // typed.
  expect(editor.getSelection()).toMatchObject({ focus: at('p1', 11) })
  // Goes back until the field has its old text, because the number of steps that the two
  // insertions make isn't what is tested here.
  while (parts()[0] !== 'Choir') editor.undo()
  expect(parts()).toEqual(['Choir', 'Group: …, town'])
})

test.each([
  ['as it is', false],
  ['whose fields alone can change', true],
])('where two fields of a document touch, %s, one writes in the one that is meant', async (_, enforcement) => {
  const editor = await openTexts(['AnnaBeta'])
  // The first field ends at 4 and the second begins there, so this offset by itself could mean
  // either of them.
  for (const [from, to] of [
    [0, 4],
    [4, 8],
  ] as const) {
    editor.execute({ type: 'contentControl.insert', range: { anchor: at('p1', from), focus: at('p1', to) } })
  }
  editor.execute({ type: 'document.protection.set', protection: { mode: 'forms', enforcement } })
  const fields = () => {
    const document = editor.getDocument()
    return document.contentControls.map((control) => contentControlText(document, control)).toSorted()
  }
  const middle = at('p1', 4)
  // A plain place at the shared edge counts as the end of the field before it.
  editor.execute(insert('p1', 4, 'x'))
  expect(fields()).toEqual(['Annax', 'Beta'])
  editor.undo()
  // placeInControl turns the same place into one that means the field behind it, and controlAt
  // confirms this before anything is typed.
  const start = placeInControl(editor.getDocument(), middle)
  expect(
    contentControlText(editor.getDocument(), controlAt(editor.getDocument(), { anchor: start, focus: start })!),
  ).toBe('Beta')
  editor.execute({ type: 'text.insert', at: start, text: 'x' })
  expect(fields()).toEqual(['Anna', 'xBeta'])
  // The place still holds after text was inserted there: "y" lands in front of "x" and inside the
  // same field.
  editor.execute({ type: 'text.insert', at: start, text: 'y' })
  expect(fields()).toEqual(['Anna', 'yxBeta'])
})

test.each([
  ['beside a list of choices', 'dropDownList', { range: { anchor: at('p1', 6), focus: at('p1', 9) } }],
  ['in the place of a picture', 'picture', { blockIds: ['p1'] }],
])('in a protected form, nothing is typed %s', async (_, type, place) => {
  const made = await openTexts(['Size: Big hall'])
  made.transact([
    { type: 'contentControl.insert', ...place },
    { type: 'document.protection.set', protection: { mode: 'forms', enforcement: true } },
  ])
  const document = made.getDocument()
  // The control's type is changed in the document's data, and a second editor opens the result
  // with the protection already in force.
  const contentControls = document.contentControls.map((control) => ({ ...control, type }))
  const editor = await openTexts([], { document: { ...document, contentControls } })
  // 6 and 9 are the edges of "Big", where a text field would take the letters in. A list or a
  // picture must not, so both are refused.
  for (const offset of [6, 9]) expect(() => editor.execute(insert('p1', offset, 'x'))).toThrow(/blocks text\.insert/)
})

test('the text of an older form that anybody may change keeps its field when it is written anew', async () => {
  const zero = { id: 't', type: 'text', text: '0', format: {} } as const
  const field = { id: 'f', type: 'field', fieldType: 'FORMTEXT', instruction: 'FORMTEXT', children: [zero] } as const
  const blocks = [{ ...createParagraph('p1'), children: [{ ...field, formField: { name: 'Bags' } }] }]
  const editor = await openTexts([], { document: { ...createBlankDocument('Form'), blocks } })
  // The first command empties the field and the second fills it again. The field has to outlast
  // the moment in which it has no text, or the "1" would land beside it as ordinary text.
  editor.transact([
    { type: 'text.delete', range: { anchor: at('p1', 0), focus: at('p1', 1) } },
    { type: 'text.insert', at: at('p1', 0), text: '1' },
  ])
  editor.execute(insert('p1', 1, '2'))
  // At offset 2 the field ends, and without the flag the text would join it as the "2" did.
  // isBehindControl puts it after the field, where it becomes a text node of its own.
  editor.execute({ type: 'text.insert', at: { ...at('p1', 2), isBehindControl: true }, text: ' kg' })
  const { children } = editor.getDocument().blocks[0] as ParagraphBlock
  expect(children).toMatchObject([{ id: 'f', children: [{ text: '12' }] }, { text: ' kg' }])
})

test('texts of older forms are filled in, emptied and filled in again, and nothing beside them', async () => {
  const blank = { id: 't', type: 'text', text: '\u2002'.repeat(5), format: {} } as const
  const text = { id: 'f', type: 'field', fieldType: 'FORMTEXT', instruction: 'FORMTEXT', children: [blank] } as const
  const label = createParagraph('p1', 'Nr: ')
  const document = {
    ...createBlankDocument('Form'),
    blocks: [{ ...label, children: [...label.children, { ...text, formField: { name: 'Nr' } }] }],
    documentProtection: { mode: 'forms', enforcement: true },
  } as const
  const editor = await openTexts([], { document })
  const erase = (from: number, to: number) =>
    editor.execute({ type: 'text.delete', range: { anchor: at('p1', from), focus: at('p1', to) } })
  // The label takes offsets 0 to 4 and the five blanks 4 to 9, so this empties the field. Typing
  // at 4 has to find it again, since the end of the label isn't open to changes.
  erase(4, 9)
  editor.execute(insert('p1', 4, 'A7'))
  erase(4, 6)
  editor.execute(insert('p1', 4, 'B'))
  // A line break is allowed inside the field and counts as one letter: "B" is at 4, the break at
  // 5, and so "C" goes to 6.
  editor.execute({ type: 'break.insert', at: at('p1', 5), breakType: 'line' })
  editor.execute(insert('p1', 6, 'C'))
  expect(textsOf(editor)).toEqual(['Nr: B\nC'])
  expect((editor.getDocument().blocks[0] as ParagraphBlock).children.at(-1)).toMatchObject({ id: 'f' })
  expect(() => editor.execute(insert('p1', 3, 'x'))).toThrow(/blocks text\.insert/)
})

test('a place that repeats an answer of a protected form follows it', async () => {
  const field = (id: string, fieldType: string, text: string) => {
    const { children } = createParagraph(id, text)
    return { id, type: 'field', fieldType, instruction: `${fieldType} Town`, formField: {}, children } as const
  }
  const town = { id: 'b', type: 'bookmark', name: 'Town', children: [field('f', 'FORMTEXT', 'Holm')] } as const
  // The repeating field is built like the one that is filled in but without formField, so it is no
  // place for an answer. Its instruction names the bookmark "Town", which wraps the field in p1.
  const { formField: _, ...repeated } = field('r', 'REF', 'Holm')
  const document = {
    ...createBlankDocument('Form'),
    blocks: [
      { ...createParagraph('p1'), children: [town] },
      { ...createParagraph('p2'), children: [repeated] },
    ],
    documentProtection: { mode: 'forms', enforcement: true },
  } as const
  const editor = await openTexts([], { document })
  editor.execute(insert('p1', 4, 'e'))
  // Just p1 was typed in. p2 changes along with it although nobody could type there while the form
  // is protected.
  expect(textsOf(editor)).toEqual(['Holme', 'Holme'])
})

test('a place that repeats the choice from a list of a protected form follows it', async () => {
  const formField = { choices: ['Adult', 'Child'], choice: 'Adult' }
  // The list has no children: its answer is kept in formField.choice. The field that refers to its
  // bookmark therefore has to take the text from there and not from the nodes inside the bookmark.
  const list = { id: 'f', type: 'field', fieldType: 'FORMDROPDOWN', instruction: 'FORMDROPDOWN', children: [] } as const
  const kind = { id: 'b', type: 'bookmark', name: 'Kind', children: [{ ...list, formField }] } as const
  const { children } = createParagraph('r', 'Adult')
  const repeated = { id: 'r', type: 'field', fieldType: 'REF', instruction: 'REF Kind', children } as const
  const document = {
    ...createBlankDocument('Form'),
    blocks: [
      { ...createParagraph('p1'), children: [kind] },
      { ...createParagraph('p2'), children: [repeated] },
    ],
    documentProtection: { mode: 'forms', enforcement: true },
  } as const
  const editor = await openTexts([], { document })
  editor.execute({ type: 'contentControl.data.set', id: 'f', values: [{ kind: 'text', text: 'Child' }] })
  const [, line] = editor.getDocument().blocks as ParagraphBlock[]
  expect(inlinePlainText(line!.children)).toBe('Child')
})

test('in a protected form, the fields in a text box are filled in, and nothing beside them', async () => {
  // Builds the content of the text box, a label followed by a group that belongs to control "1".
  // The same helper makes the old and the new content, so the two differ in nothing but the words
  // passed in.
  const box = (label: string, answer: string) => {
    const answered = createParagraph('a', answer).children
    const group = { id: 'g', type: 'inlineGroup', contentControlId: '1', children: answered } as const
    return [{ ...createParagraph('in'), children: [...createParagraph('l', label).children, group] }]
  }
  const element = { id: 'e', kind: 'rect', x: 0, y: 0, width: 90, height: 40, textBlocks: box('No. ', '1') } as const
  const drawing = { id: 'd', type: 'inlineDrawing', elements: [element], widthPx: 90, heightPx: 40 } as const
  const document = {
    ...createBlankDocument('Form'),
    blocks: [{ ...createParagraph('p1'), children: [drawing] }],
    contentControls: [{ id: '1', type: 'text', blockIds: ['in'], inlineNodeId: 'g' }],
    documentProtection: { mode: 'forms', enforcement: true },
  } as unknown as WordDocument
  const editor = await openTexts([], { document })
  // The command replaces all text of the box at once, so protection can't go by the place of the
  // edit. It has to compare old and new: a changed answer passes, a changed label is refused.
  const write = (label: string, answer: string) =>
    editor.execute({
      type: 'drawing.element.update',
      drawingId: 'd',
      elementId: 'e',
      changes: { textBlocks: box(label, answer), text: label + answer },
    })
  write('No. ', '417')
  expect(JSON.stringify(editor.getDocument().blocks)).toContain('417')
  expect(() => write('Nr. ', '417')).toThrow(/blocks drawing\.element\.update/)
})

test('in a protected form, the fields of a header are filled in, and nothing beside them', async () => {
  const line = (label: string, ...answer: string[]) => [
    { runs: [{ text: label }, ...answer.map((text) => ({ text, controls: ['1'] }))] },
  ]
  const blank = createBlankDocument('Form')
  const [section] = blank.sections
  const document = {
    ...blank,
    sections: [{ ...section!, header: { text: 'No. 1', content: line('No. ', '1') } }],
    contentControls: [{ id: '1', type: 'text' }],
    documentProtection: { mode: 'forms', enforcement: true },
  } as unknown as WordDocument
  const editor = await openTexts([], { document })
  const write = (content: ReturnType<typeof line>, more = {}) =>
    editor.execute({ type: 'headerFooter.set', sectionId: section!.id, kind: 'header', content, ...more })
  // The answer is split into two runs where there was one. This passes because both belong to the
  // control and the label is the same.
  write(line('No. ', '4', '17'))
  expect(JSON.stringify(editor.getDocument().sections)).toContain('17')
  expect(() => write(line('Nr. ', '417'))).toThrow(/blocks headerFooter\.set/)
  // The content alone would be allowed, but linking the header to the one before it changes more
  // than a field, so the whole command is refused.
  expect(() => write(line('No. ', '417'), { linkedToPrevious: true })).toThrow(/blocks headerFooter\.set/)
})

test('the sums of a protected form follow what is filled in, and go back with it', async () => {
  const sum = { id: 'sum', type: 'field', fieldType: '=SUM(LEFT)', instruction: '=SUM(LEFT)' } as const
  // The third cell has no text of its own and gets the sum instead, with 12 as the result of 5 and
  // 7.
  const cells = ['5', '7', ''].map((text, index) => ({
    id: `c${index}`,
    blocks: [
      {
        ...createParagraph(`p${index}`, text),
        ...(text === '' && { children: [{ ...sum, children: createParagraph('s', '12').children }] }),
      },
    ],
  }))
  const document = {
    ...createBlankDocument('Form'),
    blocks: [{ id: 'table', type: 'table', rows: [{ id: 'row', cells }] }, createParagraph('end')],
    contentControls: [{ id: '1', blockIds: ['p1'], rootBlockIds: ['p1'] }],
    documentProtection: { mode: 'forms', enforcement: true },
  } as const
  const editor = await openTexts([], { document })
  // "7" becomes "70", so the sum goes from 12 to 75. A single undo has to take back both the
  // typing and the new result, as one step.
  editor.execute(insert('p1', 1, '0'))
  expect(textsOf(editor).join()).toContain('75')
  editor.undo()
  expect(textsOf(editor).join()).toContain('12')
})

test('an object that is put elsewhere, taken back and put there again is selected, as it was', async () => {
  const drawing = {
    id: 'd',
    type: 'inlineDrawing',
    wrap: 'inFrontText',
    elements: [],
    widthPx: 9,
    heightPx: 9,
  } as const
  const blocks = [{ ...createParagraph('p1'), children: [drawing] }, createParagraph('p2', 'Two')]
  const editor = await openTexts([], { document: { ...createBlankDocument('Test'), blocks } })
  editor.execute({ type: 'drawing.move', drawingId: 'd', at: at('p2', 0) })
  const selection = { kind: 'object', anchor: at('p2', 0), focus: at('p2', 1), objectIds: ['d'] } as const
  // The selection is made after the move and isn't a step of its own, so the undo takes back the
  // move. The redo has to restore the selection of the object too, not just its place.
  editor.execute({ type: 'selection.set', selection })
  editor.undo()
  editor.redo()
  expect(editor.getSelection()).toMatchObject(selection)
})

test('a copy that is asked for after the document was closed is given up, not failed', async () => {
  const editor = await openTexts(['a'])
  editor.dispose()
  // The error's name lets a caller tell a copy that was given up from one that failed.
  await expect(editor.preview()).rejects.toMatchObject({ name: 'AbortError' })
})
