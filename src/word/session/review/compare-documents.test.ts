/*
 * Tests comparing, combining and merging documents through the public controller. Most cases
 * follow one path: open some texts, edit them, keep the result as a file with preview, undo, make
 * other edits, and then bring the file in. The outcome is judged by its contents, often after the
 * marked file has been loaded into a fresh controller and its revisions accepted or refused there.
 * Paragraphs from openTexts are addressed as p1, p2 and so on, and offsets count characters from
 * the start of a paragraph.
 */
import { expect, test } from 'vitest'
import {
  blockText,
  type DocxCommand,
  numberingPresets,
  type ParagraphBlock,
  type TableBlock,
  type WordBlock,
  type WordDocument,
} from '@/word/model'
import { createWordEditorController, type WordEditorController } from '../index'
import { at, insert, openTexts } from '../session.fixture'

/** What a reader of the document would miss. */
function contentsOf({ blocks, footnotes, sections }: WordDocument) {
  // The result holds plain values without ids, so that documents loaded from different files can
  // be compared with toEqual. Notes come in the order of their references in the text, not in the
  // order of the footnote list. Links and notes are looked for only among the direct children of
  // top-level paragraphs, and the header is that of the first section.
  return {
    texts: blocks.map(blockText),
    labels: blocks.map((block) => (block.type === 'paragraph' ? block.numbering?.marker : undefined)),
    notes: blocks.flatMap((block) =>
      block.type === 'paragraph'
        ? block.children.flatMap((node) =>
            node.type === 'footnoteReference' ? [footnotes.find(({ id }) => id === node.footnoteId)?.text] : [],
          )
        : [],
    ),
    links: blocks.flatMap((block) =>
      block.type === 'paragraph' ? block.children.flatMap((node) => (node.type === 'hyperlink' ? [node.url] : [])) : [],
    ),
    header: sections[0]?.header?.content?.map(({ runs }) =>
      runs.map((run) => ('text' in run ? run.text : '?')).join(''),
    ),
  }
}

const header = (sectionId: string, text: string): DocxCommand => ({
  type: 'headerFooter.set',
  kind: 'header',
  sectionId,
  content: [{ runs: [{ text }] }],
})

test('accepting all differences gives the revised document, refusing them the older file', async () => {
  const controller = await openTexts(['Title', 'The first clause is short.', 'A clause with a note.', 'The end'])
  const section = controller.getDocument().sections[0]!.id
  // Offset 8 in p3 lies just after "A clause", and the range from 4 to 9 in p2 covers "first".
  // This state becomes the older file, with a header, a note, a comment and a list that the later
  // edits change or remove.
  controller.transact([
    header(section, 'Draft of May'),
    { type: 'footnote.add', at: at('p3', 8), text: 'Noted' },
    { type: 'comment.add', range: { anchor: at('p2', 4), focus: at('p2', 9) }, text: 'Really?' },
    { type: 'paragraph.list', blockIds: ['p1', 'p2', 'p4'], action: 'apply', definition: numberingPresets()[1]! },
  ])
  const older = await controller.preview()
  const original = contentsOf(controller.getDocument())
  // One edit of each kind, so that the comparison has to deal with them together: header text, a
  // deleted comment, a deleted paragraph along with its note, inserted words, a list level and a
  // split paragraph. Splitting p4 at 4 leaves "The " and "end".
  controller.transact([
    header(section, 'Draft of June'),
    { type: 'comment.delete', commentId: controller.getDocument().comments[0]!.id },
    { type: 'paragraph.delete', blockIds: ['p3'] },
    insert('p2', 4, 'very '),
    { type: 'paragraph.list', blockIds: ['p2'], action: 'demote' },
    { type: 'paragraph.split', at: at('p4', 4) },
  ])
  const revised = contentsOf(controller.getDocument())

  // The open document is the revised one and the file is the original. What only the file has is
  // therefore marked as deleted by the original author, and what only the open document has as
  // inserted by the revising one. The single deletion counted is p3.
  const { transaction, ...counts } = await controller.compareWith(older, { originalAuthor: 'Ann', revisedAuthor: 'Bo' })
  expect(counts).toMatchObject({ deleted: 1 })
  expect(transaction?.commands.map(({ type }) => type)).toEqual(['document.restore'])
  const { revisions, comments } = controller.getDocument()
  expect(new Set(revisions.map(({ type, author }) => `${type} by ${author}`))).toEqual(
    new Set(['delete by Ann', 'insert by Bo', 'format by Bo']),
  )
  // The comment was deleted in the revised document, yet the comparison brings it back from the
  // older file, on the same word as before.
  expect(comments.map(({ text }) => text)).toEqual(['Really?'])
  expect(controller.getCommentThreadSnapshot(comments[0]!.id)).toMatchObject({ anchor: { text: 'first' } })

  const marked = await controller.preview()
  // Each decision starts from the marked file in a new controller, since accepting everything
  // leaves nothing to refuse.
  for (const [type, contents] of [
    ['revision.accept', revised],
    ['revision.reject', original],
  ] as const) {
    const copy = createWordEditorController()
    await copy.loadView(marked)
    copy.execute({ type })
    expect(contentsOf(copy.getDocument())).toEqual(contents)
    copy.dispose()
  }
  // A single undo must lead back to the revised state, which shows that the comparison was one
  // step. Comparing that state with its own file then finds nothing to do and yields no
  // transaction.
  controller.undo()
  expect(contentsOf(controller.getDocument())).toEqual(revised)
  const { transaction: none } = await controller.compareWith(await controller.preview())
  expect(none).toBeUndefined()
})

test('a section keeps its pages whatever becomes of its last paragraph', async () => {
  // Wider than high, so that the first section can be told from the one after it, which stays
  // portrait.
  const sides = { pageSize: { width: 1056, height: 816, orientation: 'landscape' } } as const
  // Builds the older and the newer document in the same way, compares the newer with the file of
  // the older, and returns the outcome of accepting followed by that of refusing.
  const turns = async (older: string[], newer: string[]) => {
    const controllers = await Promise.all(
      [older, newer].map(async (texts) => {
        const controller = await openTexts([...texts, 'The rest'])
        // "The rest" was appended after the given texts, so the paragraph numbered by their count
        // is the last one of the first section. With two texts the break goes after p2.
        controller.execute({ type: 'section.insert', afterBlockId: `p${texts.length}` })
        const [first] = controller.getDocument().sections
        controller.execute({ type: 'section.format', sectionId: first!.id, format: sides })
        return controller
      }),
    )
    await controllers[1]!.compareWith(await controllers[0]!.save())
    const marked = await controllers[1]!.save()
    return Promise.all(
      (['revision.accept', 'revision.reject'] as const).map(async (type) => {
        const copy = createWordEditorController()
        await copy.loadView(marked)
        copy.execute({ type })
        const { blocks, sections } = copy.getDocument()
        // Paragraphs that merely carry a section break are left out, because they are no text of
        // their own to a reader. The orientations are listed beside the texts so that a section
        // which lost its page format would show.
        return [
          blocks.flatMap((block) =>
            block.type === 'paragraph' && block.sectionBreakCarrier ? [] : [blockText(block)],
          ),
          sections.map(({ pageSize }) => pageSize?.orientation),
        ]
      }),
    )
  }
  const pages = ['landscape', 'portrait']
  const short = [['A wide table', '', 'The rest'], pages]
  const long = [['A wide table', 'Where it comes from', '', 'The rest'], pages]
  // Accepting must give the newer texts and refusing the older ones. The first call takes the last
  // paragraph of the landscape section away, the second adds one, and the pages must stay
  // landscape and then portrait in all four outcomes.
  expect(await turns(['A wide table', 'Where it comes from'], ['A wide table'])).toEqual([short, long])
  expect(await turns(['A wide table'], ['A wide table', 'Where it comes from'])).toEqual([long, short])
})

test('another copy is merged as one step, and its header and notes come along', async () => {
  const controller = await openTexts(['Title', 'The first clause is short.', 'The second clause is long.', 'The end'])
  controller.execute({ type: 'footnote.add', at: at('p4', 7), text: 'See the old plan' })
  // This is the common ancestor of the merge: the state from which both the copy and the local
  // edits start.
  const opened = controller.getDocument()
  controller.transact([
    header(opened.sections[0]!.id, 'Draft of June'),
    { type: 'footnote.edit', footnoteId: opened.footnotes[0]!.id, text: 'See the new plan' },
    insert('p3', 4, 'quite '),
    { type: 'footnote.add', at: at('p4', 3), text: 'Theirs' },
    { type: 'paragraph.delete', blockIds: ['p1'] },
  ])
  const copy = await controller.preview()
  // The edits of the copy were one transaction, so one undo is enough to return to the common
  // state before the local edits are made.
  controller.undo()
  controller.transact([insert('p3', 4, 'very '), insert('p2', 4, 'brand-new ')])

  const { conflicts, takenCount, apply } = await controller.prepareMerge(copy, opened)
  // Both sides inserted a word at offset 4 of p3, which makes the one conflict. The local
  // insertion in p2 has no counterpart in the copy and needs no decision.
  expect(conflicts.map(({ localText, remoteText }) => [localText, remoteText])).toEqual([
    ['The very second clause is long.', 'The quite second clause is long.'],
  ])
  // The four changes that only the copy made: the new header, the edited note, the note added to
  // the last paragraph and the deleted title.
  expect(takenCount).toBe(4)
  apply(new Map([[conflicts[0]!.id, 'remote']]))
  // "Theirs" comes first because its reference stands at offset 3 of the last paragraph, before
  // the older note at offset 7. The last text is matched loosely, as it also holds the two
  // references.
  expect(contentsOf(controller.getDocument())).toMatchObject({
    texts: ['The brand-new first clause is short.', 'The quite second clause is long.', expect.stringContaining('The')],
    notes: ['Theirs', 'See the new plan'],
    header: ['Draft of June'],
  })
  controller.undo()
  expect(contentsOf(controller.getDocument()).texts[0]).toBe('Title')
})

test('merging keeps comments, bookmarks and pending changes, and brings back no comment that was deleted', async () => {
  const controller = await openTexts(['The first clause is short.', 'The second clause is long.', 'The end'])
  const comment = (blockId: string, text: string): DocxCommand => ({
    type: 'comment.add',
    range: { anchor: at(blockId, 4), focus: at(blockId, 9) },
    text,
  })
  controller.transact([comment('p1', 'Open'), comment('p2', 'Settled')])
  controller.execute({ type: 'tracking.set', enabled: true })
  // Characters 20 to 25 of p1 are "short". The deletion is tracked and still undecided when the
  // two versions part, so the merge has to carry it along.
  controller.execute({ type: 'text.delete', range: { anchor: at('p1', 20), focus: at('p1', 25) } })
  controller.execute({ type: 'tracking.set', enabled: false })
  const opened = controller.getDocument()
  const [open, settled] = opened.comments.map(({ id }) => id) as [string, string]
  // The copy answers one comment, adds another and shifts the text of p1 by four characters. It
  // leaves the comment "Settled" alone, so that comment is still in the copy when the local side
  // deletes it.
  controller.transact([
    insert('p1', 0, 'Now '),
    comment('p3', 'Theirs'),
    { type: 'comment.reply', commentId: open, text: 'Yes' },
  ])
  const copy = await controller.preview()
  controller.undo()
  controller.transact([
    comment('p1', 'Mine'),
    { type: 'bookmark.add', range: { anchor: at('p1', 4), focus: at('p1', 9) }, name: 'clause' },
    { type: 'comment.delete', commentId: settled },
  ])
  const { conflicts, apply } = await controller.prepareMerge(copy, opened)
  expect(conflicts).toEqual([])
  apply(new Map())
  // Read back from a saved file, so that the test covers what is written and not just the state in
  // memory.
  const merged = createWordEditorController()
  const { document } = await merged.loadView(await controller.preview())
  expect(contentsOf(document).texts[0]).toBe('Now The first clause is .')
  expect(document.revisions.map(({ type }) => type)).toEqual(['delete'])
  // "Settled" must be missing although the copy still has it. Both comments on p1 must still be on
  // "first" after the shift, and the reply made in the copy must have arrived. The range given for
  // "Theirs" ran past the end of p3, so its anchor is just "end".
  expect(
    document.comments.map(({ id, text, replies = [] }) => [
      text,
      replies.length,
      merged.getCommentThreadSnapshot(id)?.anchor?.text,
    ]),
  ).toEqual([
    ['Open', 1, 'first'],
    ['Mine', 0, 'first'],
    ['Theirs', 0, 'end'],
  ])
  expect(JSON.stringify(document.blocks[0])).toContain('"name":"clause"')
})

test('what is locked is never changed by a comparison', async () => {
  const older = await openTexts(['The old clause'])
  const controller = await openTexts(['The new clause'])
  // The range covers "new", the very word in which the two documents differ, so marking the
  // difference would change what the control holds.
  const range = { anchor: at('p1', 4), focus: at('p1', 7) }
  controller.execute({ type: 'contentControl.insert', id: 'held', range, lock: 'contentLocked' })
  const compare = async (marksLocked: boolean) => controller.compareWith(await older.preview(), { marksLocked })
  // With the content lock in force the comparison is refused as a whole. The next call passes
  // marksLocked, which skips the lock check and lets the same comparison through.
  await expect(compare(false)).rejects.toMatchObject({ code: 'PermissionDenied' })
  expect((await compare(true)).transaction).toBeDefined()
  controller.undo()
  // This lock protects the control but not its contents. The same comparison now passes without
  // marksLocked, because the control itself is still there afterwards.
  controller.execute({ type: 'contentControl.update', id: 'held', lock: 'sdtLocked' })
  expect((await compare(false)).transaction).toBeDefined()
})

test('tracked changes of two copies come together, each by its author', async () => {
  const controller = await openTexts(['Title', 'The first clause is short.', 'The second clause is long.', 'The end'])
  const tracked = (actorName: string, ...commands: DocxCommand[]) => {
    controller.execute({ type: 'tracking.set', enabled: true })
    controller.transact(commands, { actorName })
  }
  // Reduced to plain values before any edit, as the text that refusing every change must lead back
  // to.
  const opened = contentsOf(controller.getDocument())
  // The commands run in order, so each offset refers to the text left by those before it. The note
  // is set at the end of "Title" first; "Map " then goes in front, and the link covers its first
  // three characters.
  tracked(
    'Ann',
    insert('p2', 4, 'very '),
    { type: 'paragraph.delete', blockIds: ['p3'] },
    { type: 'paragraph.split', at: at('p4', 4) },
    { type: 'footnote.add', at: at('p1', 5), text: 'Noted' },
    insert('p1', 0, 'Map '),
    { type: 'link.add', range: { anchor: at('p1', 0), focus: at('p1', 3) }, url: 'https://map.example/' },
  )
  const copy = await controller.preview()
  while (controller.getSnapshot().history.canUndo) controller.undo()
  // Clashes with the copy on purpose: an insertion at the same offset of p2, and the deletion of
  // "The " in p4, right up to where the copy splits that paragraph.
  tracked('Bo', insert('p2', 4, 'rather '), { type: 'text.delete', range: { anchor: at('p4', 0), focus: at('p4', 4) } })
  await controller.combineWith(copy)
  const both = await controller.preview()
  const results: Record<string, unknown> = {}
  for (const type of ['revision.accept', 'revision.reject'] as const) {
    const other = createWordEditorController()
    await other.loadView(both)
    other.execute({ type })
    results[type] = contentsOf(other.getDocument())
    other.dispose()
  }
  expect(results['revision.reject']).toEqual(opened)
  // Both insertions survive side by side, that of the copy first. The empty text is the first half
  // of the split p4, whose "The " the local side deleted. The last character of the title is the
  // placeholder for the note reference.
  expect(results['revision.accept']).toMatchObject({
    texts: ['Map Title\u{FFFC}', 'The very rather first clause is short.', '', 'end'],
    notes: ['Noted'],
    links: ['https://map.example/'],
  })
  // Combining with the same copy again must find none of its changes missing, or they would be
  // doubled.
  expect(await controller.combineWith(copy)).toBeUndefined()
})

test.each<[name: string, ann: readonly DocxCommand[], bo: DocxCommand]>([
  [
    'a clause copied to the end and moved on',
    [
      { type: 'document.blocks.copy', blockIds: ['p1'], afterBlockId: 'p3' },
      { type: 'document.blocks.move', blockIds: ['copy'], afterBlockId: 'p3' },
    ],
    { type: 'paragraph.delete', blockIds: ['p2'] },
  ],
  [
    'tables that both put into one place of a clause',
    [{ type: 'table.insert', at: at('p2', 6), rows: 1, columns: 1, values: [['Ann']] }],
    { type: 'table.insert', at: at('p2', 6), rows: 1, columns: 1, values: [['Bo']] },
  ],
])('refusing what two people did leaves the text that both began with: %s', async (_, ann, bo) => {
  const opened = ['The garden', 'A greenhouse', 'The end']
  let time = Date.UTC(2026, 0, 2)
  const controller = await openTexts(opened)
  const track = (name: string, command: DocxCommand) => {
    controller.setDefaultActor({ id: name, name })
    controller.execute({ type: 'tracking.set', enabled: true })
    // After the copy command the last block is the copied paragraph, as it was placed after p3.
    // For commands other than a move the value is not used.
    const copy = controller.getDocument().blocks.at(-1)!.id
    const own = command.type === 'document.blocks.move' ? { ...command, blockIds: [copy] } : command
    // The clock is moved on by a minute for every command, so that the changes carry distinct and
    // repeatable times.
    controller.transact([own], { timestamp: (time += 60_000) })
  }
  for (const command of ann) track('Ann', command)
  const copy = await controller.preview()
  while (controller.getSnapshot().history.canUndo) controller.undo()
  track('Bo', bo)
  await controller.combineWith(copy)
  controller.execute({ type: 'revision.reject' })
  expect(contentsOf(controller.getDocument()).texts).toEqual(opened)
})

test('references that two people made lead where each of them meant, in combined and merged documents, too', async () => {
  const base = await (await openTexts(['See: ', 'The well', 'The map'])).preview()
  // Both people start from the same file. Block ids are read from the loaded document, and offset
  // 5 is the end of "See: ", where each of them inserts a reference to a different paragraph.
  const referTo = async (clause: number) => {
    const controller = createWordEditorController()
    const { blocks } = (await controller.loadView(base)).document
    const target = { targetType: 'numberedItem', targetId: blocks[clause]!.id, insertAs: 'text' } as const
    controller.execute({ type: 'tracking.set', enabled: true })
    controller.execute({ type: 'reference.insert', at: at(blocks[0]!.id, 5), ...target })
    return controller
  }
  const [ann, bo] = [await referTo(1), await referTo(2)]
  const annsCopy = await ann.preview()
  await bo.combineWith(annsCopy)
  const cid = createWordEditorController()
  await cid.loadView(base)
  // The third person has changed nothing, so the merge only has to take over the reference from
  // the copy.
  const { apply } = await cid.prepareMerge(annsCopy, base)
  apply(new Map())
  const [combined, merged] = [bo, cid].map((controller) => {
    // Updating takes the text afresh from the targets. A reference that had come to point at the
    // wrong paragraph would show it here, while its stored text might still look right.
    controller.execute({ type: 'reference.updateAll' })
    return blockText(controller.getDocument().blocks[0]!)
  })
  expect([combined, merged]).toEqual(['See: The wellThe map', 'See: The well'])
})

test('a form field that only the other copy has can be filled in once both are combined or merged', async () => {
  const controller = await openTexts(['Terms', 'The end'])
  const base = await controller.preview()
  const box = (blockId: string, offset: number): DocxCommand => ({
    type: 'checkBox.insert',
    at: at(blockId, offset),
    kind: 'contentControl',
  })
  /** What the other person adds: a box in a clause, and a new clause with one. */
  const write = async (enabled: boolean) => {
    controller.execute({ type: 'tracking.set', enabled })
    controller.execute({ type: 'paragraph.split', at: at('p1', 5) })
    // Splitting "Terms" at its end leaves an empty second paragraph. "Agreed " is seven characters
    // long, so the box at offset 7 stands right behind it.
    const { id } = controller.getDocument().blocks[1]!
    controller.transact([insert(id, 0, 'Agreed '), box(id, 7), box('p1', 5)])
    const copy = await controller.preview()
    while (controller.getSnapshot().history.canUndo) controller.undo()
    return copy
  }
  const tickAll = async (file: Blob) => {
    const reader = createWordEditorController()
    await reader.loadView(file)
    reader.execute({ type: 'revision.accept' })
    // Ticking goes through the list of content controls. A box whose control was lost on the way
    // would keep its old look in the text and fail the comparison.
    for (const { id } of reader.getDocument().contentControls) {
      reader.execute({ type: 'checkBox.update', target: { kind: 'contentControl', id }, checked: true })
    }
    return { texts: reader.getDocument().blocks.map(blockText), file: await reader.preview() }
  }
  const ticked = ['Terms☒', 'Agreed ☒', 'The end']
  await controller.combineWith(await write(true))
  expect((await tickAll(await controller.preview())).texts).toEqual(ticked)
  // Takes the combination back, so that the merge below starts from the base without any boxes.
  controller.undo()

  const untouched = await write(false)
  const merge = async (copy: Blob, older: Blob) => {
    const { apply } = await controller.prepareMerge(copy, older)
    apply(new Map())
    return tickAll(await controller.preview())
  }
  const { texts, file } = await merge(untouched, base)
  expect(texts).toEqual(ticked)
  // Ticked in the other copy, a box is still the same one.
  await merge(file, untouched)
  // The second merge treats the unticked copy as the ancestor and the ticked file as the other
  // side. Two controls, both checked, show that the ticks were taken over and no box was added
  // twice.
  const { blocks, contentControls } = controller.getDocument()
  expect(blocks.map(blockText)).toEqual(ticked)
  expect(contentControls.map(({ checkBox }) => checkBox?.checked)).toEqual([true, true])
})

test('so can a field round whole paragraphs of a new clause, with the one in it', async () => {
  const controller = await openTexts(['Terms', 'The end'])
  const base = await controller.preview()
  const copy = async (enabled: boolean) => {
    controller.execute({ type: 'tracking.set', enabled })
    // The line breaks make two new paragraphs after "Terms". One control then goes round both and
    // another round the second alone, so the copy holds nested controls in blocks that the other
    // side has never had.
    controller.execute({ type: 'text.insert', at: at('p1', 5), text: '\nInsurer\nFull' })
    const [, first, second] = controller.getDocument().blocks.map(({ id }) => id) as [string, string, string]
    controller.transact([
      { type: 'contentControl.insert', blockIds: [first, second], title: 'Cover' },
      { type: 'contentControl.insert', blockIds: [second], title: 'Kind' },
    ])
    const file = await controller.preview()
    while (controller.getSnapshot().history.canUndo) controller.undo()
    return file
  }
  const fields = async () => {
    const reader = createWordEditorController()
    await reader.loadView(await controller.preview())
    const { contentControls, blocks } = reader.getDocument()
    // Ids may differ from file to file, so each control is described by its title and the texts of
    // its root blocks.
    const textsOf = (ids: readonly string[] = []) => ids.map((id) => blockText(blocks.find((one) => one.id === id)!))
    return contentControls.map(({ title, rootBlockIds }) => [title, ...textsOf(rootBlockIds)])
  }
  const both = [
    ['Cover', 'Insurer', 'Full'],
    ['Kind', 'Full'],
  ]
  await controller.combineWith(await copy(true))
  expect(await fields()).toEqual(both)
  controller.undo()
  // The same edits without tracking, brought in by a merge. Both ways must keep the two controls
  // round the same paragraphs.
  const { apply } = await controller.prepareMerge(await copy(false), base)
  apply(new Map())
  expect(await fields()).toEqual(both)
})

test('columns that one person put into a table, and another took out, come together with all else', async () => {
  const controller = await openTexts(['Prices', 'The end'])
  const values = ['Tuba 40 old', 'Horn 25 new'].map((row) => row.split(' '))
  controller.execute({ type: 'table.insert', at: at('p1', 6), rows: 2, columns: 3, values })
  const tableId = controller.getDocument().blocks[1]!.id
  const tracked = (actorName: string, ...commands: DocxCommand[]) => {
    controller.execute({ type: 'tracking.set', enabled: true })
    controller.transact(commands, { actorName })
  }
  const cells = ({ blocks }: WordDocument) =>
    (blocks[1] as TableBlock).rows.map((row) => row.cells.map((cell) => cell.blocks.map(blockText).join()).join(' '))
  const horn = ({ blocks }: WordDocument) => (blocks[1] as TableBlock).rows[1]!.cells[0]!.blocks[0]!.id
  tracked(
    'Ann',
    { type: 'table.column.insert', tableId, columnIndex: 2, values: [['VAT'], ['19%']] },
    insert(horn(controller.getDocument()), 0, 'French '),
  )
  const copy = await controller.preview()
  controller.undo()
  tracked(
    'Bo',
    { type: 'table.column.delete', tableId, columnIndexes: [2] },
    { type: 'table.column.insert', tableId, columnIndex: 0, values: [['1'], ['2']] },
    { type: 'table.row.insert', tableId, values: [['3', 'Drum', '9', '']] },
  )
  await controller.combineWith(copy)
  const both = await controller.preview()
  const decided = async (type: 'revision.accept' | 'revision.reject') => {
    const other = createWordEditorController()
    await other.loadView(both)
    other.execute({ type })
    return cells(other.getDocument())
  }
  expect(await decided('revision.reject')).toEqual(['Tuba 40 old', 'Horn 25 new'])
  // The last column was taken out locally and the VAT column comes from the copy. The local row
  // has nothing to put there, so its text ends with a space followed by an empty cell.
  expect(await decided('revision.accept')).toEqual(['1 Tuba 40 VAT', '2 French Horn 25 19%', '3 Drum 9 '])
  expect(await controller.combineWith(copy)).toBeUndefined()
})

/** Opens the marked document twice, decides all its changes either way, and returns them. */
async function expectDecided<Table>(
  controller: WordEditorController,
  tableOf: (document: WordDocument) => Table,
  { accepted, rejected }: { readonly accepted: Table; readonly rejected: Table },
) {
  const marked = await controller.preview()
  const copy = createWordEditorController()
  const { revisions } = (await copy.loadView(marked)).document
  copy.execute({ type: 'revision.accept' })
  expect(tableOf(copy.getDocument())).toEqual(accepted)
  // Loading the marked file again into the same controller discards the accepted state, so
  // refusing starts from the undecided changes.
  await copy.loadView(marked)
  copy.execute({ type: 'revision.reject' })
  expect(tableOf(copy.getDocument())).toEqual(rejected)
  copy.dispose()
  return revisions
}

test('a column that a table got or lost is marked alone, and refusing all gives the table its widths back', async () => {
  const controller = await openTexts(['Prices', 'The end'])
  const values = ['Tuba 40 old', 'Horn 25 new'].map((row) => row.split(' '))
  controller.execute({ type: 'table.insert', at: at('p1', 6), rows: 2, columns: 3, values })
  const tableOf = ({ blocks }: WordDocument) => {
    const { rows, columns = [] } = blocks[1] as TableBlock
    const texts = rows.map((row) => row.cells.map((cell) => cell.blocks.map(blockText).join('/')).join(' '))
    // Widths are rounded so that small differences from conversion between the model and the file
    // don't count.
    return { texts, widths: columns.map(({ width }) => Math.round(Number.parseFloat(String(width)))) }
  }
  const { id: tableId, rows } = controller.getDocument().blocks[1] as TableBlock
  const older = await controller.preview()
  const original = tableOf(controller.getDocument())
  const horn = rows[1]!.cells[0]!.blocks[0]!.id
  const others: DocxCommand[] = [
    insert(horn, 0, 'French-'),
    { type: 'table.row.insert', tableId, afterRowId: rows[0]!.id, values: [['Drum', '9', 'new']] },
  ]
  // Three values, because the transaction adds a row before it adds the column: "19%" belongs to
  // that new row and "7%" to the last one.
  const inserted = { type: 'table.column.insert', tableId, columnIndex: 1, values: [['VAT'], ['19%'], ['7%']] } as const
  const deleted = { type: 'table.column.delete', tableId, columnIndexes: [1] } as const
  const narrowed = { type: 'table.column.resize', tableId, columnIndex: 0, widthPt: 40 } as const
  for (const [change, ...columns] of [
    ['insert', inserted],
    ['delete', deleted],
    ['insert', inserted, narrowed],
    ['delete', deleted, narrowed],
  ] as const) {
    controller.transact([...others, ...columns])
    const revised = tableOf(controller.getDocument())
    await controller.compareWith(older)
    const changes = await expectDecided(controller, tableOf, { accepted: revised, rejected: original })
    // Revisions that name a cell are those of the column. There must be one for the whole column
    // and none for cells that merely stand beside it.
    expect(changes.filter(({ table }) => table?.cellId).map(({ type }) => type)).toEqual([change])
    // New widths are a change of their own.
    expect(changes).toHaveLength(2 + columns.length)
    // The first undo takes back the comparison, the second the edits, so that each round starts
    // from the original table.
    controller.undo()
    controller.undo()
  }
})

test('cells merged over rows stay so beside new rows and columns, whichever way these are decided', async () => {
  const controller = await openTexts(['Prices', 'The end'])
  const values = ['Brass Tuba 40', 'x Horn 25', 'Wood Oboe 12'].map((row) => row.split(' '))
  controller.execute({ type: 'table.insert', at: at('p1', 6), rows: 3, columns: 3, values })
  const tableOf = ({ blocks }: WordDocument) =>
    (blocks[1] as TableBlock).rows.map(({ cells }) =>
      cells.map(({ rowSpan = 1, blocks: [first] }) => `${blockText(first!)}${rowSpan > 1 ? rowSpan : ''}`).join(' '),
    )
  const { id: tableId, rows } = controller.getDocument().blocks[1] as TableBlock
  controller.execute({ type: 'table.cells.merge', tableId, cellIds: rows.slice(0, 2).map(({ cells }) => cells[0]!.id) })
  const [older, original] = [await controller.preview(), tableOf(controller.getDocument())]
  controller.transact([
    { type: 'table.row.insert', tableId, afterRowId: rows[0]!.id, values: [['Drum', '9']] },
    { type: 'table.column.insert', tableId, columnIndex: 3, values: [['VAT'], ['19%'], ['19%'], ['7%']] },
  ])
  const revised = tableOf(controller.getDocument())
  expect([original[0], revised[0]]).toEqual(['Brass2 Tuba 40', 'Brass3 Tuba 40 VAT'])
  await controller.compareWith(older)
  // Two changes, the row and the column. The longer span must not show up as a third, yet refusing
  // the row has to shorten it again.
  expect(await expectDecided(controller, tableOf, { accepted: revised, rejected: original })).toHaveLength(2)
})

test('merging asks about headers and notes that both have changed, line by line', async () => {
  const controller = await openTexts(['A clause with a note.', 'The end'])
  const section = controller.getDocument().sections[0]!.id
  const lines = (...texts: string[]): DocxCommand => ({
    type: 'headerFooter.set',
    kind: 'header',
    sectionId: section,
    content: texts.map((text) => ({ runs: [{ text }] })),
  })
  // The note is looked up when the command is built, so this works only once the note is in the
  // document.
  const note = (text: string): DocxCommand => ({
    type: 'footnote.edit',
    footnoteId: controller.getDocument().footnotes[0]!.id,
    text,
  })
  controller.transact([
    lines('Draft of May', 'Vornhall'),
    { type: 'footnote.add', at: at('p1', 8), text: 'See the plan' },
  ])
  const opened = await controller.preview()
  controller.transact([lines('Draft of June', 'Vornhall, third floor'), note('See the new plan')])
  const copy = await controller.preview()
  controller.undo()
  controller.transact([lines('Draft of July', 'Vornhall'), note('See the old plan')])

  const { conflicts, takenCount, apply } = await controller.prepareMerge(copy, opened)
  // The second header line was changed in the copy alone, so it is taken without asking. The first
  // line and the note were changed on both sides and become conflicts.
  expect(takenCount).toBe(1)
  expect(conflicts.map(({ beside, localText, remoteText }) => [beside?.kind, localText, remoteText])).toEqual([
    ['header', 'Draft of July', 'Draft of June'],
    ['footnote', 'See the old plan', 'See the new plan'],
  ])
  // Choosing both keeps the local text first and puts the other on a new line below it.
  apply(
    new Map([
      [conflicts[0]!.id, 'remote'],
      [conflicts[1]!.id, 'both'],
    ]),
  )
  const merged = createWordEditorController()
  const { document } = await merged.loadView(await controller.preview())
  expect(contentsOf(document)).toMatchObject({
    notes: ['See the old plan\nSee the new plan'],
    header: ['Draft of June', 'Vornhall, third floor'],
  })
})

test('a copy can be merged or combined in which somebody has commented on locked text, but not one that changes it', async () => {
  const controller = await openTexts(['The first clause is short.', 'The second clause is long.'])
  controller.execute({ type: 'contentControl.insert', blockIds: ['p1'], lock: 'contentLocked' })
  const base = await controller.preview()
  const open = async (file: Blob) => {
    const copy = createWordEditorController()
    await copy.loadView(file)
    return copy
  }
  const theirs = await open(base)
  const blockId = theirs.getDocument().blocks[0]!.id
  theirs.execute({ type: 'comment.add', range: { anchor: at(blockId, 4), focus: at(blockId, 9) }, text: 'Really?' })
  const commented = await theirs.preview()
  const merging = await open(base)
  ;(await merging.prepareMerge(commented, base)).apply(new Map())
  const combining = await open(base)
  await combining.combineWith(commented)
  for (const one of [merging, combining])
    expect(one.getDocument().comments.map(({ text }) => text)).toEqual(['Really?'])

  const [{ id }] = theirs.getDocument().contentControls as [{ id: string }]
  // The lock is lifted for the edit and then put back. The copy ends with the same lock as the
  // base, so only the changed contents can give it away.
  theirs.transact([{ type: 'contentControl.update', id, lock: null }, insert(blockId, 4, 'very ')])
  theirs.execute({ type: 'contentControl.update', id, lock: 'contentLocked' })
  const refused = await (await open(base)).prepareMerge(await theirs.preview(), base)
  // The merge can be prepared; the refusal comes when it is applied.
  expect(() => refused.apply(new Map())).toThrow('locked')
})

const DOT = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg=='

test('a merge brings new links and page breaks of the copy, and what became of its pictures', async () => {
  const base = await openTexts(['See the map and the plan.', 'Next chapter', 'x'])
  const bytes = Uint8Array.from(atob(DOT), (character) => character.charCodeAt(0))
  const asset = await base.registerMediaAsset(new Blob([bytes], { type: 'image/png' }))
  // Each picture goes in at offset 0, before those already there, so they end up in the order one,
  // two, three. All share one asset, which leaves their alternative texts to tell them apart.
  for (const altText of ['three', 'two', 'one']) {
    base.execute({ type: 'picture.insert', at: at('p3', 0), assetId: asset.id, format: { altText } })
  }
  const opened = await base.preview()
  const copy = createWordEditorController()
  const { document } = await copy.loadView(opened)
  const [first, second, third] = document.blocks as readonly [WordBlock, WordBlock, ParagraphBlock]
  copy.transact([
    { type: 'link.add', range: { anchor: at(first.id, 8), focus: at(first.id, 11) }, url: 'https://example.org/map' },
    { type: 'break.insert', at: at(second.id, 0), breakType: 'page' },
    { type: 'picture.delete', pictureId: third.children[1]!.id },
  ])
  const mine = createWordEditorController()
  await mine.loadView(opened)
  const { conflicts, apply } = await mine.prepareMerge(await copy.preview(), opened)
  expect(conflicts).toEqual([])
  apply(new Map())
  const merged = mine.getDocument()
  expect(contentsOf(merged).links).toEqual(['https://example.org/map'])
  const nodes = merged.blocks.flatMap((block) => (block.type === 'paragraph' ? block.children : []))
  expect(nodes.filter(({ type }) => type === 'break')).toHaveLength(1)
  expect(nodes.flatMap((node) => (node.type === 'inlinePicture' ? [node.altText] : []))).toEqual(['one', 'three'])
})

test('another picture in the place of one is a difference, the same one in another file is none', async () => {
  const withPicture = async (size: number) => {
    const controller = await openTexts(['Our logo: '])
    // Zeros added at the end give the asset other bytes, so a size of 1 stands for another picture
    // and 0 for the same one.
    const bytes = Uint8Array.from(
      [...atob(DOT)].map((character) => character.charCodeAt(0)).concat(Array(size).fill(0)),
    )
    const { id: assetId } = await controller.registerMediaAsset(new Blob([bytes], { type: 'image/png' }))
    controller.execute({ type: 'picture.insert', at: at('p1', 10), assetId })
    return controller
  }
  const file = await (await withPicture(0)).preview()
  const changesOf = async (size: number) => {
    const controller = await withPicture(size)
    await controller.compareWith(file)
    return controller.getDocument().revisions.map(({ type }) => type)
  }
  expect(await changesOf(0)).toEqual([])
  // Sorted, because it doesn't matter here which of the two marks comes first.
  expect((await changesOf(1)).toSorted()).toEqual(['delete', 'insert'])
})
