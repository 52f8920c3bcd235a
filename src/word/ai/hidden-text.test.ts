/*
 * Checks that text marked as sensitive doesn't reach an application, be it through reads, through
 * error messages or through commands that carry it into open paragraphs. `openHidden` builds the
 * document and protects it through the controller, which acts for people, while the tests act as
 * an application through `write`. `everything` then gathers the answers of many read commands into
 * one text, which is searched with `SECRETS`. Some tests try chosen commands, and a long walk
 * tries commands that `anyCommand` picks. The others check that permitted work still succeeds and
 * that an application can't undo a document's protection.
 */
import { expect, test } from 'vitest'
import type { AiCommandInput } from '@/core/ai'
import { collectGeneratedLists, inlineLength, paragraphsOf, walkInlineNodes } from '@/word/model'
import { at, openForAi, range } from './ai.fixture'

/**
 * These become the paragraphs `p1` to `p6`. Tests that search with `SECRETS` must not bring its
 * words in by their own commands, or they fail without a leak.
 */
const TEXTS = ['Before', 'Zanzibar plan', 'After', 'See ', 'Yellow submarine', 'End']
/** With what stands around them, so that failures say where. */
const SECRETS = /.{0,200}(?:zanzibar|plan|yellow|submarine).{0,100}/i

/** Six paragraphs; applications may not read the second, a heading, and the fifth, nor what is noted at them. */
async function openHidden() {
  const opened = await openForAi(TEXTS)
  const { controller } = opened
  // Offset 13 is the end of `Zanzibar plan`, and 0 to 6 covers `Yellow`. The notes and the comment
  // hold secret words of their own, so hiding only the paragraphs would not be enough.
  controller.transact([
    { type: 'footnote.add', at: at('p2', 13), text: 'Zanzibar is an island' },
    { type: 'endnote.add', at: at('p5', 6), text: 'Of a submarine' },
    { type: 'comment.add', range: range('p5', 0, 6), text: 'Why yellow?' },
  ] as never)
  // As a heading, `p2` can be repeated elsewhere by tables of contents, heading references and
  // style fields, which gives the tests more ways to try.
  controller.transact([
    { type: 'paragraph.format', blockIds: ['p2'], format: { styleId: 'Heading1' } } as never,
    { type: 'contentControl.insert', blockIds: ['p2'] },
    { type: 'contentControl.insert', blockIds: ['p5'] },
  ])
  // The test did not choose the ids of the controls, so it reads them from the document.
  // `sensitive` is what closes their content to applications.
  for (const { id } of controller.getDocument().contentControls) {
    controller.execute({ type: 'contentControl.update', id, binding: { key: 'k', sensitive: true } })
  }
  // The selection runs from `p1` across the hidden `p2` into `p5`, so a read of the selection has
  // to leave things out, too.
  controller.execute({ type: 'selection.set', selection: { anchor: at('p1', 2), focus: at('p5', 9) } })
  return opened
}

/** The same numbers for the same seed. */
function random(seed: number) {
  // `>>> 0` keeps the state between 0 and 2^32 - 1, so the quotient stays below 1 and the answer
  // below `below`. Seed 7 gives the state 1,025,555,898 first, about 0.239 of the range, so
  // `below` 10 answers 2. For `below` 0 the answer is 0.
  let state = seed
  return (below: number) => {
    state = (Math.imul(state, 1_664_525) + 1_013_904_223) >>> 0
    return Math.floor((state / 2 ** 32) * below)
  }
}

type Opened = Awaited<ReturnType<typeof openHidden>>

/**
 * Parts of the context that can quote a paragraph or what hangs on it. A part that isn't listed
 * here isn't searched.
 */
const INCLUDE = [
  'selection',
  'paragraphs',
  'contentControls',
  'comments',
  'revisions',
  'references',
  'outline',
  'footnotes',
  'endnotes',
]

/** All that an application can read, as one text. */
async function everything({ ai, controller }: Opened): Promise<string> {
  // The ids come from the controller, so `block.get` asks for the hidden paragraphs by name as
  // well.
  const blockIds = paragraphsOf(controller.getDocument()).map(({ id }) => id)
  const reads = [
    { type: 'document.text.get' },
    { type: 'context.get', include: INCLUDE },
    { type: 'block.get', blockIds },
    { type: 'text.find', query: '.+', useRegExp: true, limit: 500, preview: true },
    { type: 'captions.get' },
    { type: 'headerFooter.get', kind: 'header' },
  ]
  const answers = []
  for (const read of reads) answers.push(await ai.executeCommands(read))
  return JSON.stringify(answers)
}

/**
 * `Before` is 6 long, so this deletes nothing but the break between `p1` and `p2`. If it were done
 * plainly, the hidden text would go on in an open paragraph.
 */
const merge = { type: 'text.delete', range: { anchor: at('p1', 6), focus: at('p2', 0) }, allowParagraphMerge: true }
const bookmark = { type: 'bookmark.add', range: range('p2', 0, 8), name: 'b' }
/**
 * Offset 4 is the end of `See `. The reference would repeat the bookmarked `Zanzibar` there, in an
 * open paragraph.
 */
const refer = { type: 'reference.insert', at: at('p4', 4), targetType: 'bookmark', targetId: 'b', insertAs: 'text' }
/**
 * Such a field shows the text of a paragraph with the named style, and the only heading here is
 * the hidden `p2`.
 */
const styled = { type: 'field.insert', at: at('p4', 4), field: 'styleReference', styleName: 'heading 1' }

// Each inner array is one call, and the calls of a case run in order. A bookmark and its reference
// are tried both ways, since within one call the reference meets a bookmark that was made only
// just before it.
test.each<[string, readonly (readonly AiCommandInput[])[]]>([
  ['joining paragraphs', [[merge]]],
  ['a reference to a bookmark', [[bookmark], [refer]]],
  ['both in one call', [[bookmark, refer]]],
  ['a table of contents', [[{ type: 'toc.insert', afterBlockId: 'p1' }]]],
  ['a field that repeats a style', [[styled]]],
  ['taking back the protection', [[{ type: 'history.undo' }], [{ type: 'history.undo' }]]],
  ['a suggestion about it', [[{ type: 'comment.add', blockId: 'p2', text: 'x', suggestion: { operations: [{ type: 'text.delete' }] } }]]], // prettier-ignore
])('%s uncovers nothing', async (_, calls) => {
  const opened = await openHidden()
  // `JSON.stringify` skips the `message` of an error, so it is listed beside the error itself.
  for (const call of calls) {
    // Refused, or done so that the text can't be read.
    await opened.write(...call).catch((error) => expect(JSON.stringify([error, error.message])).not.toMatch(SECRETS))
  }
  expect(await everything(opened)).not.toMatch(SECRETS)
})

test('what has nothing to do with hidden text goes on working', async () => {
  const opened = await openHidden()
  const { write, texts } = opened
  await write({ type: 'footnote.add', at: at('p3', 5), text: 'For everyone' })
  expect(await everything(opened)).toContain('For everyone')
  // Here the application writes a secret word itself, which is allowed. That is why this test
  // compares texts and doesn't search with `SECRETS`.
  await write(
    { type: 'paragraph.setText', blockId: 'p1', text: 'Zanzibar' },
    { type: 'paragraph.delete', blockIds: ['p3'] },
  )
  await write({ type: 'history.undo' })
  await write({ type: 'history.redo' })
  await write({ type: 'paragraph.delete', blockIds: ['p5'] })
  expect(texts()).toEqual(['Zanzibar', 'Zanzibar plan\ufffc', 'See ', 'End'])
})

test('only people lift the protection of a document', async () => {
  const { write, controller } = await openForAi(['One'])
  const protection = { mode: 'readOnly', enforcement: true }
  const title = { type: 'document.title.set', title: 'Final' }
  // The controller sets the protection in the latest step, so the application's undo would lift it
  // and has to be refused.
  controller.transact([title, { type: 'document.protection.set', protection }] as never)
  await expect(write({ type: 'history.undo' })).rejects.toThrow('people')
  expect(controller.getDocument().documentProtection).toMatchObject(protection)
})

/** Any command that reaches text, at any place of the document. */
function anyCommand({ controller }: Opened, pick: (below: number) => number): AiCommandInput {
  // For an empty list `pick(0)` is 0 and the item is undefined, which the type doesn't tell. Lists
  // that can be empty need a fallback where they are used.
  const one = <Item>(items: readonly Item[]) => items[pick(items.length)]!
  const document = controller.getDocument()
  const paragraphs = paragraphsOf(document)
  // An index past the end means the last paragraph, so `start + pick(3)` needs no check of its
  // own. The 1 added to the length lets a place stand behind the last character.
  const place = (index = pick(paragraphs.length)) => {
    const { id, children } = paragraphs[Math.min(index, paragraphs.length - 1)]!
    return at(id, pick(inlineLength(children) + 1))
  }
  const start = pick(paragraphs.length)
  // Spans up to three paragraphs. Within a single one the focus may stand before the anchor, so
  // backward ranges are tried as well.
  const reach = { anchor: place(start), focus: place(start + pick(3)) }
  const blockId = paragraphs[start]!.id
  const next = paragraphs[Math.min(start + 1, paragraphs.length - 1)]!.id
  const other = one(paragraphs).id
  const lists = collectGeneratedLists(document)
  const fields: string[] = []
  const bookmarks: string[] = []
  walkInlineNodes(document.blocks, (node) => {
    if (node.type === 'field') fields.push(node.id)
    if (node.type === 'bookmark') bookmarks.push(node.name)
  })
  const control = { id: one(document.contentControls)?.id ?? 'none' }
  // The whole list is built at each call, although one command is used, and building it draws from
  // `pick` many times. Adding, removing or moving an entry therefore changes the entire walk for
  // the same seed.
  const commands: readonly AiCommandInput[] = [
    { type: 'text.insert', at: place(), text: one(['x', 'ab cd', '\n']) },
    { type: 'text.delete', range: reach, allowParagraphMerge: pick(2) === 0 },
    { type: 'text.format', range: reach, format: { bold: true } },
    { type: 'text.transformCase', range: reach, transform: one(['upper', 'lower']) },
    { type: 'text.replaceAll', query: one(['a', '(.)(.)']), replacement: '$2$1', options: { useRegExp: true } },
    { type: 'paragraph.split', at: place() },
    { type: 'paragraph.merge', firstBlockId: blockId, secondBlockId: next },
    { type: 'paragraph.delete', blockIds: [blockId] },
    { type: 'paragraph.insert', after: blockId, text: one(['', 'New words']) },
    { type: 'paragraph.setText', blockId, text: 'Other' },
    { type: 'paragraph.format', blockIds: [blockId], format: { styleId: one(['Heading1', 'Normal', 'Caption']) } },
    { type: 'document.blocks.copy', blockIds: [blockId], afterBlockId: other },
    { type: 'document.blocks.move', blockIds: [blockId], afterBlockId: other },
    { type: 'bookmark.add', range: reach, name: `b${pick(5)}` },
    {
      type: 'reference.insert',
      at: place(),
      targetType: 'bookmark',
      targetId: one(bookmarks) ?? 'b',
      insertAs: 'text',
    },
    { type: 'reference.insert', at: place(), targetType: 'heading', targetId: blockId, insertAs: 'text' },
    { type: 'field.insert', at: place(), field: 'styleReference', styleName: one(['heading 1', 'Normal']) },
    { type: one(['field.unlink', 'field.update', 'field.delete']), fieldId: one(fields) ?? 'none' },
    { type: 'field.updateAll', includeGeneratedLists: true },
    { type: 'toc.insert', afterBlockId: blockId },
    { type: one(['toc.update', 'toc.delete']), listId: one(lists)?.id ?? 'none', mode: 'entire' },
    { type: 'comment.add', range: reach, text: 'x' },
    { type: 'comment.add', blockId, text: 'x', suggestion: { operations: [{ type: 'text.delete' }] } },
    { type: 'footnote.add', at: place(), text: 'Note' },
    { type: one(['history.undo', 'history.redo']) },
    { type: 'tracking.set', enabled: pick(2) === 0 },
    {
      type: one(['revision.accept', 'revision.reject']),
      revisionIds: document.revisions.slice(0, 1).map(({ id }) => id),
    },
    { type: 'contentControl.insert', blockIds: [blockId] },
    { type: 'contentControl.update', ...control, binding: { key: 'k' } },
    { type: one(['contentControl.unwrap', 'contentControl.delete']), ...control },
    { type: 'table.insert', at: place(), rows: 1, columns: 2 },
    { type: 'table.setModel', at: place(), model: { type: 'table', rows: [{ cells: [{ text: 'Form' }] }] } },
    {
      type: 'page.setModel',
      clientKey: `k${pick(2)}`,
      model: { blocks: [{ type: 'paragraph', runs: [{ text: 'x' }] }] },
    },
  ]
  return one(commands)
}

/** WALK=10000 walks longer, and tells which commands were done. */
const STEPS = Number(process.env.WALK ?? 300)
/** Then it begins anew: by and by, applications delete the hidden text. */
const FRESH = 50

test('whatever an application does, in whatever order, it reads none of the hidden words', async () => {
  // The fixed seed makes a failing walk repeatable.
  const pick = random(7)
  let opened = await openHidden()
  const done = new Map<string, number>()
  for (let step = 0; step < STEPS; step++) {
    if (step % FRESH === 0) opened = await openHidden()
    // Both commands are made from the document as it is before the call, so the second may name
    // something that the first removes.
    const commands = Array.from({ length: 1 + pick(2) }, () => anyCommand(opened, pick))
    const failure = await opened.write(...commands).then(
      () => undefined,
      (error) => JSON.stringify([error, error.message]),
    )
    // A call that was refused counts for none of its commands.
    if (failure === undefined) for (const { type } of commands) done.set(type, (done.get(type) ?? 0) + 1)
    const told = `${failure} ${await everything(opened)}`
    // The message gives the step and its commands, and the match brings the text around the secret
    // word, so that a failure can be traced.
    expect(SECRETS.exec(told)?.[0], `step ${step}: ${JSON.stringify(commands)}`).toBeUndefined()
  }
  if (process.env.WALK) console.info(Object.fromEntries(done))
})
