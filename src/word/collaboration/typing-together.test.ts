/*
 * Lets two or three editors work on one document through a test service and checks that they end
 * with the same text, with no word lost, doubled or torn. Each person has a controller and a
 * `DocxCollaboration` that has joined the service under a name; where several take part, they load
 * copies of the same bytes. Many conflicts are made by one recipe: disconnect one person, let both
 * act, settle the one who is still connected, then reconnect the other, whose changes meet a
 * document that has moved on. The longer tests draw their actions, service steps and pauses from a
 * seeded `random`.
 */
import { expect, test } from 'vitest'
import { TestService } from '../../core/collaboration/service.fixture'
import { body, openDocument } from '../../kernels/docx/document.fixture'
import { random } from '../../kernels/docx/random-command.fixture'
import {
  captureClipboardFragment,
  type DocxCommand,
  type InlineNode,
  numberingPresets,
  paragraphsOf,
  paragraphText,
  takeOutCommands,
  type WordDocument,
  type WordPosition,
} from '@/word/model'
import { createWordEditorController, type RemoteTransaction, type WordEditorController } from '@/word/session'
import { DocxCollaboration, type DocxCollaborationOptions } from './index'

/** "<" takes the last letter back, and a return breaks the paragraph. */
function press(controller: WordEditorController, key: string): void {
  // The place is read anew for each key, since the key before it or a change from somebody else
  // may have moved the selection.
  const at = controller.getSelection()!.focus
  if (key === '<') {
    // This needs a letter to the left in the same paragraph: at offset 0 the range would begin at
    // -1.
    controller.execute({ type: 'text.delete', range: { anchor: { ...at, offset: at.offset - 1 }, focus: at } })
  } else if (key === '\r') controller.execute({ type: 'paragraph.split', at })
  else controller.execute({ type: 'text.insert', at, text: key })
}

/** Where words begin or may follow, so that what is typed there tears no other word. */
function gapsIn(controller: WordEditorController): readonly WordPosition[] {
  // 'a town ' gives 0, 2 and 7: its beginning and the place behind each of its spaces.
  return paragraphsOf(controller.getDocument()).flatMap((paragraph) => {
    const behindSpaces = [...paragraphText(paragraph).matchAll(/ /g)].map(({ index }) => index + 1)
    return [0, ...behindSpaces].map((offset) => ({ blockId: paragraph.id, offset }))
  })
}

test.each([1, 2, 3, 4, 5, 6])(
  'every word stays whole, whatever gets lost, comes twice or waits for a new connection (%i)',
  async (seed) => {
    const pick = random(seed * 6151 + 3)
    // Seeds 3 and 6 run with `failures` at 0, seeds 1 and 4 with 0.03, seeds 2 and 5 with 0.1.
    const service = new TestService({
      format: 'docx',
      capabilities: ['docx-replay:8'],
      // Turns a whole number below 2^30 into a fraction from 0 up to, but not including, 1. The
      // service thus draws from the same seeded sequence as the test itself.
      random: () => pick(2 ** 30) / 2 ** 30,
      failures: [0, 0.03, 0.1][seed % 3]!,
    })
    const source = openDocument(body('Once there was ', 'a town ')).save()
    // Gathers what the four callbacks of each client report. It has to be empty at the end: people
    // who type only between words get in nobody's way, so no letter may be refused, kept out or
    // rolled back.
    const told: unknown[] = []
    const tell = (thing: unknown) => void told.push(thing)
    const people = await Promise.all(
      ['ann', 'bob', 'cid'].map(async (name) => {
        const controller = createWordEditorController()
        await controller.loadView(source.slice())
        const options = { onTypingKeptOut: tell, onTypingRefused: tell, onError: tell, leases: { onRollback: tell } }
        const client = new DocxCollaboration(controller, service.join(name, { baseRevision: 0 }), options)
        return { name, controller, client, words: [] as string[], keys: '', isAway: false }
      }),
    )
    for (let step = 0; step < 500; step++) {
      const one = people[pick(3)]!
      const { name, controller, words } = one
      // A new word begins only when the keys of the one before are used up, so nobody mixes up
      // their own words. With seven words each, the text stays small over the 500 steps.
      if (!one.keys && words.length < 7) {
        const gaps = gapsIn(controller)
        // Half of the time the last gap is taken, so people often begin at the very same place.
        const place = pick(2) ? gaps.at(-1)! : gaps[pick(gaps.length)]!
        controller.execute({ type: 'selection.set', selection: { anchor: place, focus: place } })
        const word = `${name}${words.length}${'xyz'.repeat(pick(4))}`
        words.push(word)
        // One word in four is typed with a mistake: 'ann0' becomes the keys 'annqq<<0 ', where two
        // wrong letters are written and taken back, and one time in three a return follows. What
        // is left is the same word either way, so `words` can list it at once.
        one.keys = pick(4) ? `${word} ` : `${word.slice(0, 3)}qq<<${word.slice(3)} ${pick(3) ? '' : '\r'}`
      }
      // None to three keys at a time: a word is often half written when somebody else or the
      // service has a turn.
      const count = pick(4)
      for (const key of one.keys.slice(0, count)) press(controller, key)
      one.keys = one.keys.slice(count)
      // Up to seven moves of the service. The await after each lets promises that it has settled
      // run on before the next one.
      for (let moves = pick(8); moves > 0; moves--) {
        service.step()
        await Promise.resolve()
      }
      if (!one.isAway && pick(25) === 0) {
        service.disconnect(name)
        one.isAway = true
        if (pick(2)) service.expireLeases()
      } else if (one.isAway && pick(6) === 0) {
        service.reconnect(name)
        one.isAway = false
      } else if (pick(120) === 0) service.expireLeases()
      // Now and then real time passes, so that work put off with `setTimeout` can run. One pause
      // in eight lasts 100 ms, the others only a turn.
      if (pick(3) === 0) await new Promise((resolve) => setTimeout(resolve, pick(8) ? 0 : 100))
    }
    for (const { name, controller, keys, isAway } of people) {
      // A word counts as written from its first key on, so what is left of it has to be typed
      // before anything is compared. Whoever is away types it first and reconnects after that.
      for (const key of keys) press(controller, key)
      if (isAway) service.reconnect(name)
    }
    await service.settle(...people)
    const [text, ...others] = people.map(({ controller }) =>
      paragraphsOf(controller.getDocument()).map(paragraphText).join('\r'),
    )
    expect(others).toEqual([text, text])
    const words = ['Once', 'there', 'was', 'a', 'town', ...people.flatMap((one) => one.words)]
    // Sorted lists still show how often each word occurs, so this fails for a word that is lost,
    // that came twice, or that was torn in two by letters of somebody else.
    expect(text!.match(/\w+/g)!.toSorted()).toEqual(words.toSorted())
    expect(told).toEqual([])
  },
)

/** Two people in one document of these paragraphs. */
const writeTogether = (...texts: string[]) => workTogether(body(...texts))
/**
 * Gives back both people with the service between them. `content` is markup, so a test can bring
 * tables and fields as well as paragraphs. `chance` feeds the service its random numbers; without
 * one it gets 0 each time.
 */
async function workTogether(content: string, options: DocxCollaborationOptions = {}, chance = () => 0) {
  const service = new TestService({ format: 'docx', capabilities: ['docx-replay:8'], random: chance })
  const source = openDocument(content).save()
  const [ann, bob] = await Promise.all(
    ['ann', 'bob'].map(async (name) => {
      const controller = createWordEditorController()
      await controller.loadView(source.slice())
      const client = new DocxCollaboration(controller, service.join(name, { baseRevision: 0 }), options)
      return { controller, client }
    }),
  )
  return { service, ann, bob }
}

test('a paragraph keeps its place when words in it are taken back while somebody adds others before it', async () => {
  const { service, ann, bob } = await writeTogether('First', 'Second', 'Third')
  const textsOf = ({ controller }: NonNullable<typeof ann>) => paragraphsOf(controller.getDocument()).map(paragraphText)
  const write = ({ controller }: NonNullable<typeof ann>, index: number, keys: string) => {
    const paragraph = paragraphsOf(controller.getDocument())[index]!
    const place = { blockId: paragraph.id, offset: paragraphText(paragraph).length }
    controller.execute({ type: 'selection.set', selection: { anchor: place, focus: place } })
    for (const key of keys) press(controller, key)
  }
  write(bob!, 1, ' one')
  await service.settle(ann!, bob!)
  write(ann!, 0, '\rNew')
  await service.settle(ann!, bob!)
  // Neither this step nor Ann's next words have reached the other side when both are made.
  // 'Second' has to lose ' one' and still stay below the line that Ann adds.
  bob!.controller.undo()
  // Index 1 is 'New' by now and no longer 'Second', as Ann has split the first paragraph.
  write(ann!, 1, '\rNewer')
  await service.settle(ann!, bob!)
  for (const one of [ann!, bob!]) expect(textsOf(one)).toEqual(['First', 'New', 'Newer', 'Second', 'Third'])
})

test.each<[string, number, string, readonly string[]]>([
  ['at their end', 8, '!', ['Soup', 'Mugs!', 'Bread']],
  ['in the second one', 5, 'any ', ['Soup', 'Many ugs', 'Bread']],
  ['in the first one', 0, 'Hot ', ['Hot Soup', 'Mugs', 'Bread']],
])('paragraphs that were joined part again where they did, with what somebody wrote %s', async (...row) => {
  const [, offset, text, texts] = row
  const { service, ann, bob } = await writeTogether('Soup', 'Mugs', 'Bread')
  // The ids are read from Ann's document and used in Bob's commands as well. That works because
  // both have opened the same bytes, and many tests here rely on it.
  const [soup, mugs] = paragraphsOf(ann!.controller.getDocument())
  ann!.controller.execute({ type: 'paragraph.merge', firstBlockId: soup!.id, secondBlockId: mugs!.id })
  await service.settle(ann!, bob!)
  // The offsets count in the joined text 'SoupMugs'. There 5 lies behind the 'M', so 'any ' makes
  // 'SoupMany ugs', and parting it at the old seam gives 'Soup' and 'Many ugs'. The block id is
  // that of the first paragraph, which the join has kept.
  bob!.controller.execute({ type: 'text.insert', at: { blockId: soup!.id, offset }, text })
  await service.settle(ann!, bob!)
  ann!.controller.undo()
  await service.settle(ann!, bob!)
  for (const { controller } of [ann!, bob!]) {
    expect(paragraphsOf(controller.getDocument()).map(paragraphText)).toEqual(texts)
  }
})

test('whoever writes while a new connection is checked keeps nobody waiting afterwards', async () => {
  const service = new TestService({ format: 'docx', capabilities: ['docx-replay:8'] })
  const controller = createWordEditorController()
  await controller.loadView(openDocument(body('Posters')).save())
  const adapter = service.join<RemoteTransaction>('ann', { baseRevision: 0 })
  // Stands in for the adapter's own `held` and writes a word after the leases have been read but
  // before the client gets the answer, so the change arises in the middle of the check. `writes`
  // is a constant from further down, which works because this runs only once the module has been
  // loaded.
  const held = async () => {
    const leases = await adapter.leases.held!()
    writes([0, 0], 'Blue ')(controller)
    await service.settle()
    return leases
  }
  const client = new DocxCollaboration(controller, { ...adapter, leases: { ...adapter.leases, held } })
  service.reconnect('ann')
  await service.settle({ client })
  // The word must be recorded exactly once, although it was written during the check.
  expect(service.revision).toBe(1)
  await client.leave()
  await service.settle()
  // A lease that still counts here would be one that the client took and didn't give back on
  // leaving.
  expect(service.leaseCount).toBe(0)
})

test('whoever pastes goes on behind it, whatever others write meanwhile', async () => {
  const { service, ann, bob } = await writeTogether('Posters', 'Bags', 'The hall, ')
  const [first, second, copied] = paragraphsOf(ann!.controller.getDocument())
  const fragment = { version: 1, blocks: [copied!] } as const
  const at = { blockId: first!.id, offset: 0 }
  service.disconnect('ann')
  ann!.controller.execute({ type: 'selection.set', selection: { anchor: at, focus: at } })
  ann!.controller.execute({ type: 'fragment.insert', at, fragment })
  press(ann!.controller, 't')
  bob!.controller.execute({ type: 'text.insert', at: { blockId: second!.id, offset: 4 }, text: ' and string' })
  await service.settle(bob!)
  service.reconnect('ann')
  await service.settle(ann!, bob!)
  // The 't' was typed before the reconnection and these keys after it. 'then ' comes out whole
  // only if the selection stood behind the pasted words and kept its place behind the 't' while
  // Bob's change came in.
  for (const key of 'hen ') press(ann!.controller, key)
  await service.settle(ann!, bob!)
  for (const { controller } of [ann!, bob!]) {
    const texts = paragraphsOf(controller.getDocument()).map(paragraphText)
    expect(texts).toEqual(['The hall, then Posters', 'Bags and string', 'The hall, '])
  }
})

test('what two people paste at one place in the same moment is all there', async () => {
  const { service, ann, bob } = await writeTogether('Oars', 'Sails', 'Below')
  const [oars, sails, below] = paragraphsOf(ann!.controller.getDocument())
  service.disconnect('ann')
  for (const [{ controller }, copied] of [[ann!, oars!] as const, [bob!, sails!] as const]) {
    // The fragment closes with an empty paragraph, so the copied line comes in as one of its own
    // and doesn't run together with 'Below'.
    const blocks = [copied, { ...below!, id: 'end', children: [] }]
    const at = { blockId: below!.id, offset: 0 }
    controller.execute({ type: 'fragment.insert', at, fragment: { version: 1, blocks } })
  }
  await service.settle(bob!)
  service.reconnect('ann')
  await service.settle(ann!, bob!)
  for (const { controller } of [ann!, bob!]) {
    const texts = paragraphsOf(controller.getDocument()).map(paragraphText)
    // Which of the two pastes stands first is left open. Sorting checks only that each line is
    // there as often as it should be.
    expect(texts.toSorted()).toEqual(['Below', 'Oars', 'Oars', 'Sails', 'Sails'])
  }
})

test('words are replaced everywhere but where somebody writes in them at the same time', async () => {
  const { service, ann, bob } = await writeTogether('The mill', 'A mill and a mill', 'Mill')
  const [, second] = paragraphsOf(ann!.controller.getDocument())
  const write = ({ controller }: NonNullable<typeof ann>, offset: number, text: string) =>
    controller.execute({ type: 'text.insert', at: { blockId: second!.id, offset }, text })
  service.disconnect('ann')
  ann!.controller.execute({ type: 'text.replaceAll', query: 'mill', replacement: 'barn' })
  write(ann!, 6, 's')
  write(bob!, 0, 'Here is ')
  // Bob's first words have moved the line by 8, so 23 is 15 in the old text, inside the second
  // 'mill', which turns into 'miill' and must not be replaced. The first 'mill' is untouched on
  // his side: it becomes 'barn' and keeps the 's' that Ann put behind it at 6.
  write(bob!, 23, 'i')
  await service.settle(bob!)
  service.reconnect('ann')
  await service.settle(ann!, bob!)
  for (const { controller } of [ann!, bob!]) {
    const texts = paragraphsOf(controller.getDocument()).map(paragraphText)
    expect(texts).toEqual(['The barn', 'Here is A barns and a miill', 'barn'])
  }
})

test('words are replaced in the text and the footer, and brought back, while somebody writes', async () => {
  const { service, ann, bob } = await writeTogether('The mill', 'Notes')
  const [, notes] = paragraphsOf(bob!.controller.getDocument())
  const sectionId = ann!.controller.getDocument().sections[0]!.id
  const footer = (text: string) =>
    ({ type: 'headerFooter.set', sectionId, kind: 'footer', content: [{ runs: [{ text }] }] }) as const
  ann!.controller.execute(footer('Mill'))
  await service.settle(ann!, bob!)
  // Counted on by hand from the end of 'Notes', so the letters follow one another wherever Bob's
  // selection is.
  let offset = 5
  const write = async (text: string) => {
    for (const letter of text) {
      bob!.controller.execute({ type: 'text.insert', at: { blockId: notes!.id, offset }, text: letter })
      offset += 1
      // Three moves for each letter keep the exchange going while Bob writes, so Ann's replacement
      // and her step back fall between his letters and not into a pause.
      for (let moves = 0; moves < 3; moves++) {
        service.step()
        await Promise.resolve()
      }
    }
  }
  const seen = () =>
    [ann!, bob!].map(({ controller }) => {
      const document = controller.getDocument()
      return [...paragraphsOf(document).map(paragraphText), document.sections[0]!.footer!.content![0]!.runs[0]]
    })
  await write(' on wood')
  // Text and footer change in one transaction, so the single undo further down has to bring back
  // both.
  ann!.controller.transact([{ type: 'text.replaceAll', query: 'mill', replacement: 'barn' }, footer('Barn')])
  await write(' and')
  await service.settle(ann!, bob!)
  const barn = ['The barn', 'Notes on wood and', expect.objectContaining({ text: 'Barn' })]
  expect(seen()).toEqual([barn, barn])
  await write(' stone')
  ann!.controller.undo()
  await write(' walls')
  await service.settle(ann!, bob!)
  const mill = ['The mill', 'Notes on wood and stone walls', expect.objectContaining({ text: 'Mill' })]
  expect(seen()).toEqual([mill, mill])
})

test.each<[string, (at: (offset: number) => WordPosition) => readonly DocxCommand[], readonly string[]]>([
  ['typed', (at) => [{ type: 'text.insert', at: at(16), text: ' and out' }], ['Olaf lets him in.']],
  [
    'deleted',
    (at) => [{ type: 'text.delete', range: { anchor: at(5), focus: at(10) } }],
    ['Olaf ', 'lets ', 'him in.'],
  ],
  [
    'replaced',
    (at) => [
      { type: 'text.delete', range: { anchor: at(5), focus: at(9) } },
      { type: 'text.insert', at: at(5), text: 'took' },
    ],
    ['Olaf ', 'lets', ' him in.'],
  ],
])(
  'whoever steps back from words that were %s changes these only, also when the rest is bold by now',
  async (...row) => {
    const [, commandsAt, texts] = row
    const { service, ann, bob } = await writeTogether('Olaf lets him in.')
    const blockId = paragraphsOf(ann!.controller.getDocument())[0]!.id
    const at = (offset: number) => ({ blockId, offset })
    // What a row lists is made in one transaction, so one undo takes back the deletion together
    // with the word typed in its place.
    ann!.controller.transact(commandsAt(at))
    await service.settle(ann!, bob!)
    // Measured once Ann's change has arrived, because the length differs: 25 after typing, 12
    // after deleting, 17 after replacing.
    const end = paragraphText(paragraphsOf(bob!.controller.getDocument())[0]!).length
    bob!.controller.execute({ type: 'text.format', range: { anchor: at(0), focus: at(end) }, format: { bold: true } })
    await service.settle(ann!, bob!)
    ann!.controller.undo()
    await service.settle(ann!, bob!)
    for (const { controller } of [ann!, bob!]) {
      const nodes = paragraphsOf(controller.getDocument())[0]!.children as readonly Extract<
        InlineNode,
        { type: 'text' }
      >[]
      expect(nodes.map(({ text }) => text)).toEqual(texts)
      // The second run, where there is one, is the text that was brought back. It was gone when
      // Bob made the line bold, so it returns plain between two bold runs. After typing only one
      // run is left, and that is bold.
      expect(nodes.map(({ format }) => format.bold === true)).toEqual(texts.map((_, index) => index !== 1))
    }
  },
)

test.each<[string, number, string, readonly string[]]>([
  ['before them', 0, ' and oil', ['Paint and oil', 'Rope', '']],
  ['between them and where they go', 1, '\rNails', ['Paint', 'Rope', 'Nails', '']],
  ['among them', 3, 's', ['Paint', 'Rope', 'Saws', 'Drills', 'Boards']],
])('whoever deletes three paragraphs while somebody else writes %s', async (...row) => {
  const [, place, keys, texts] = row
  const { service, ann, bob } = await writeTogether('Paint', 'Rope', 'Saws', 'Drill', 'Boards')
  const paragraphs = paragraphsOf(ann!.controller.getDocument())
  const [first, last] = [paragraphs[2]!, paragraphs[4]!]
  // The range covers 'Saws', 'Drill' and 'Boards' to the last letter, and deleting it leaves one
  // empty paragraph in their place. When Bob writes in 'Drill', within the range, the expected
  // texts keep all three.
  const range = { anchor: { blockId: first.id, offset: 0 }, focus: { blockId: last.id, offset: 6 } }
  const end = { blockId: paragraphs[place]!.id, offset: paragraphText(paragraphs[place]!).length }
  service.disconnect('ann')
  ann!.controller.execute({ type: 'text.delete', range })
  bob!.controller.execute({ type: 'selection.set', selection: { anchor: end, focus: end } })
  for (const key of keys) press(bob!.controller, key)
  await service.settle(bob!)
  service.reconnect('ann')
  await service.settle(ann!, bob!)
  for (const { controller } of [ann!, bob!]) {
    expect(paragraphsOf(controller.getDocument()).map(paragraphText)).toEqual(texts)
  }
})

type Places = (paragraph: number, offset: number) => WordPosition

test.each<[string, (at: Places) => readonly DocxCommand[], number, string, readonly string[]]>([
  [
    'cuts',
    (at) => [{ type: 'text.delete', range: { anchor: at(1, 0), focus: at(2, 0) } }],
    1,
    '\rOne\rTwo',
    ['Bags', 'One', 'Two', 'Boxes', ''],
  ],
  [
    'cuts with all before it',
    (at) => [{ type: 'text.delete', range: { anchor: at(0, 0), focus: at(2, 0) } }],
    1,
    ' one',
    [' one', 'Boxes', ''],
  ],
  [
    'cuts with all before it, and then the next one',
    (at) => [
      { type: 'text.delete', range: { anchor: at(0, 0), focus: at(2, 0) } },
      { type: 'paragraph.delete', blockIds: [at(0, 0).blockId] },
    ],
    1,
    ' one',
    [' one', ''],
  ],
  [
    'joins, empty, to the one before it',
    (at) => [{ type: 'paragraph.merge', firstBlockId: at(2, 0).blockId, secondBlockId: at(3, 0).blockId }],
    3,
    'one',
    ['Bags', 'Bikes', 'Boxes', 'one'],
  ],
])('what is written in a paragraph that somebody else %s stays a paragraph of its own', async (...row) => {
  const [, remove, place, keys, texts] = row
  const { service, ann, bob } = await writeTogether('Bags', 'Bikes', 'Boxes', '')
  const paragraphs = paragraphsOf(ann!.controller.getDocument())
  // Looks the paragraph up in the list from before the changes. The numbers thus mean the same for
  // the second command of a row as for the first, even when a paragraph has gone in between.
  const at: Places = (paragraph, offset) => ({ blockId: paragraphs[paragraph]!.id, offset })
  const end = at(place, paragraphText(paragraphs[place]!).length)
  service.disconnect('bob')
  for (const command of remove(at)) ann!.controller.execute(command)
  bob!.controller.execute({ type: 'selection.set', selection: { anchor: end, focus: end } })
  for (const key of keys) press(bob!.controller, key)
  // Ann's removal is recorded first, so what Bob has written offline meets a document in which its
  // paragraph is already cut or joined.
  await service.settle(ann!)
  service.reconnect('bob')
  const textsNow = async () => {
    await service.settle(ann!, bob!)
    return [ann!, bob!].map(({ controller }) => paragraphsOf(controller.getDocument()).map(paragraphText))
  }
  expect(await textsNow()).toEqual([texts, texts])
  // First Ann and then Bob steps back as far as possible, settling after each step. Though their
  // steps were made without knowledge of each other, this has to lead to the paragraphs of the
  // beginning.
  for (const { controller } of [ann!, bob!]) {
    while (controller.getSnapshot().history.canUndo) {
      controller.undo()
      await service.settle(ann!, bob!)
    }
  }
  const first = ['Bags', 'Bikes', 'Boxes', '']
  expect(await textsNow()).toEqual([first, first])
})

test.each<[string, readonly [number, number], readonly [number, number], readonly string[]]>([
  ['two paragraphs', [1, 0], [3, 0], ['Bags', 'new ', 'Boxes', 'Bikes', 'Small boats', '']],
  ['words', [2, 2], [2, 8], ['Bags', 'Bikes', 'Smnew ats', 'Boxes', 'all bo']],
  ['more than one begins with', [1, 2], [2, 8], ['Bags', 'Bi', 'new ats', 'Boxes', 'kes', 'Small bo']],
])('%s that are cut and pasted while somebody writes in them stand once', async (...row) => {
  const [, from, to, texts] = row
  const { service, ann, bob } = await writeTogether('Bags', 'Bikes', 'Small boats', 'Boxes', '')
  const document = ann!.controller.getDocument()
  const paragraphs = paragraphsOf(document)
  // The last place is Bob's: offset 6 of 'Small boats', before the 'b', which lies inside the
  // range that each row cuts. His words stay where the cut was made and don't travel with the
  // paste: in the second row 'all bo' goes to the end and 'Smnew ats' is left.
  const [anchor, focus, end, inside] = [from, to, [4, 0], [2, 6]].map(([paragraph, offset]) => ({
    blockId: paragraphs[paragraph!]!.id,
    offset: offset!,
  }))
  const range = { anchor: anchor!, focus: focus! }
  const fragment = captureClipboardFragment(document, { kind: 'text', ...range })!
  service.disconnect('ann')
  // Cut and paste are separate steps, so the loop below has more than one to take back. The place
  // for the paste was read before the cut and still holds, as the last paragraph isn't part of any
  // cut.
  ann!.controller.transact(takeOutCommands(document, fragment, [{ type: 'text.delete', range }]))
  ann!.controller.execute({ type: 'fragment.insert', at: end!, fragment })
  bob!.controller.execute({ type: 'selection.set', selection: { anchor: inside!, focus: inside! } })
  for (const key of 'new ') press(bob!.controller, key)
  await service.settle(bob!)
  service.reconnect('ann')
  const textsNow = async () => {
    await service.settle(ann!, bob!)
    return [ann!, bob!].map(({ controller }) => paragraphsOf(controller.getDocument()).map(paragraphText))
  }
  expect(await textsNow()).toEqual([texts, texts])
  while (ann!.controller.getSnapshot().history.canUndo) {
    ann!.controller.undo()
    await service.settle(ann!, bob!)
  }
  // Only Ann steps back. Bob's 'new ' is left, again between the two words where he typed it.
  const first = ['Bags', 'Bikes', 'Small new boats', 'Boxes', '']
  expect(await textsNow()).toEqual([first, first])
})

test('a field that somebody empties keeps what another one writes in it at that moment', async () => {
  const field = '<w:sdt><w:sdtPr><w:text/></w:sdtPr><w:sdtContent><w:r><w:t>Tea</w:t></w:r></w:sdtContent></w:sdt>'
  const { service, ann, bob } = await workTogether(`<w:p>${field}</w:p>`)
  service.disconnect('bob')
  const { id } = bob!.controller.getDocument().contentControls[0]!
  bob!.controller.execute({ type: 'contentControl.data.set', id, values: [{ kind: 'empty' }] })
  // Offset 3 is the end of 'Tea'. Ann's words are recorded first, and the emptying that Bob did
  // offline may then remove neither 'Tea' nor what she added.
  const at = { blockId: paragraphsOf(ann!.controller.getDocument())[0]!.id, offset: 3 }
  ann!.controller.execute({ type: 'text.insert', at, text: ' and cake' })
  await service.settle(ann!)
  service.reconnect('bob')
  await service.settle(ann!, bob!)
  const texts = [ann!, bob!].map(({ controller }) => paragraphText(paragraphsOf(controller.getDocument())[0]!))
  expect(texts).toEqual(['Tea and cake', 'Tea and cake'])
})

test('two people fill in fields of one table at the same time', async () => {
  const field = (name: string) =>
    `<w:tc><w:p><w:sdt><w:sdtPr><w:showingPlcHdr/><w:text/></w:sdtPr><w:sdtContent><w:r><w:t>${name}</w:t></w:r></w:sdtContent></w:sdt></w:p></w:tc>`
  const row = `<w:tr>${field('name')}${field('kg')}</w:tr>`
  const { service, ann, bob } = await workTogether(`<w:tbl>${row}${row}</w:tbl><w:p/>`)
  const fields = paragraphsOf(ann!.controller.getDocument()).slice(0, 4)
  const fill = ({ controller }: NonNullable<typeof ann>, index: number, key: string) => {
    const control = controller.getDocument().contentControls[index]!
    // Only the first key replaces the placeholder: it sets the value and puts the selection behind
    // that one letter, at offset 1. The keys after it are typed at the selection as in any other
    // text.
    if (!control.importedShowingPlaceholder) return press(controller, key)
    const place = { blockId: fields[index]!.id, offset: 1 }
    controller.transact([
      { type: 'contentControl.data.set', id: control.id, values: [{ kind: 'text', text: key }] },
      { type: 'selection.set', selection: { anchor: place, focus: place } },
    ])
  }
  // The number is the column: 0 for the name and 1 for the weight. Ann fills in the first row, and
  // Bob's field lies two further on, in the second.
  for (const [first, second, from] of [
    ['Ansgar', 'Wilma', 0],
    ['81', '61', 1],
  ] as const) {
    for (let index = 0; index < first.length; index++) {
      fill(ann!, from, first[index]!)
      // 'Wilma' is a letter shorter than 'Ansgar', so in the last round only Ann types.
      if (second[index]) fill(bob!, from + 2, second[index]!)
      service.step()
      await Promise.resolve()
    }
  }
  await service.settle(ann!, bob!)
  const texts = () => [ann!, bob!].map(({ controller }) => paragraphsOf(controller.getDocument()).map(paragraphText))
  const filled = ['Ansgar', '81', 'Wilma', '61', '']
  expect(texts()).toEqual([filled, filled])

  // One takes an answer back while the other's next ones are still on their way.
  const answer = ({ controller }: NonNullable<typeof ann>, index: number, text: string) => {
    const { id } = controller.getDocument().contentControls[index]!
    controller.execute({ type: 'contentControl.data.set', id, values: [{ kind: 'text', text }] })
  }
  answer(ann!, 1, '82')
  await service.settle(ann!, bob!)
  service.disconnect('bob')
  answer(bob!, 2, 'Xenia')
  answer(bob!, 3, '62')
  // Takes back '82' and nothing more: '81' was typed before it and has to show again.
  ann!.controller.undo()
  await service.settle(ann!)
  service.reconnect('bob')
  await service.settle(ann!, bob!)
  const left = ['Ansgar', '81', 'Xenia', '62', '']
  expect(texts()).toEqual([left, left])
})

test.each([10, 16, 23, 25])(
  'a form is the same for two who fill it in and step back and forward (%i)',
  async (seed) => {
    const pick = random(seed * 6151 + 3)
    const field = (name: string, content: string) =>
      `<w:sdt><w:sdtPr><w:alias w:val="${name}"/><w:showingPlcHdr/></w:sdtPr><w:sdtContent>${content}</w:sdtContent></w:sdt>`
    const line = (name: string) => `<w:p><w:r><w:t>${name}</w:t></w:r></w:p>`
    // Here the control is around a whole table cell, while 'report' and 'weather' have theirs
    // around a paragraph, so both kinds are filled in.
    const cell = (name: string) => field(name, `<w:tc>${line(name)}</w:tc>`)
    const row = (...names: readonly string[]) => `<w:tr>${names.map(cell).join('')}</w:tr>`
    const table = `<w:tbl>${row('name', 'kg')}${row('seat', 'price')}</w:tbl>`
    const { service, ann, bob } = await workTogether(
      `${table}<w:p/>${field('report', line('report'))}<w:p/>${field('weather', line('weather'))}<w:p/>`,
      {},
      () => pick(2 ** 30) / 2 ** 30,
    )
    for (let step = 0; step < 60; step++) {
      const { controller } = [ann!, bob!][pick(2)]!
      const { document, history } = controller.getSnapshot()
      const { id } = document.contentControls[pick(document.contentControls.length)]!
      // From 0 to 3 a letter is filled in, 4 empties the field, 5 to 7 step back, 8 and 9 step
      // forward. A step that the history doesn't offer at the moment is left out.
      const what = pick(10)
      if (what < 5) {
        const value = what === 4 ? ({ kind: 'empty' } as const) : ({ kind: 'text', text: 'xyz'[pick(3)]! } as const)
        controller.execute({ type: 'contentControl.data.set', id, values: [value] })
      } else if (what < 8 ? history.canUndo : history.canRedo) {
        // A step may be turned down with `historyConflict`. An error with any other reason fails
        // the check in the catch block, and with it the test.
        try {
          controller[what < 8 ? 'undo' : 'redo']()
        } catch (error) {
          // Both have answered the same field.
          expect(error).toMatchObject({ details: { reason: 'historyConflict' } })
        }
      }
      for (let moves = pick(8); moves > 0; moves--) {
        service.step()
        await Promise.resolve()
      }
      if (pick(3) === 0) await new Promise((resolve) => setTimeout(resolve))
    }
    await service.settle(ann!, bob!)
    const [text, other] = [ann!, bob!].map(({ controller }) =>
      paragraphsOf(controller.getDocument()).map(paragraphText).join('|'),
    )
    // No particular text is expected, since the answers that remain depend on the seed. What
    // counts is that both people see the same.
    expect(other).toBe(text)
  },
)

/**
 * Makes a command from the document that both people start with, so that neither command knows of
 * the other.
 */
type Make = (document: WordDocument, at: Places) => DocxCommand

/**
 * Seven things to do to the second paragraph, 'All ships sail'. Their places touch on purpose of
 * the pairing below: the equation goes to 7, where the linked letters end, and the footnote and
 * the table both go to 13, before the last letter.
 */
const amongWords: readonly (readonly [string, Make])[] = [
  [
    'lines pasted',
    (document, at) => {
      // From the beginning of one paragraph to that of the next, the range takes the paragraph end
      // along, so 'Bags' is pasted as a line and not just as a word.
      const lines = captureClipboardFragment(document, { kind: 'text', anchor: at(0, 0), focus: at(1, 0) })!
      return { type: 'fragment.insert', at: at(1, 4), fragment: lines }
    },
  ],
  ['a bullet', (_, at) => ({ type: 'paragraph.format', blockIds: [at(1, 0).blockId], format: { listType: 'bullet' } })],
  [
    'a list',
    (_, at) => ({
      type: 'paragraph.list',
      blockIds: [at(1, 0).blockId],
      action: 'apply',
      definition: numberingPresets()[1]!,
    }),
  ],
  [
    'a link',
    (_, at) => ({ type: 'link.add', range: { anchor: at(1, 4), focus: at(1, 7) }, url: 'https://sea.example' }),
  ],
  ['an equation', (_, at) => ({ type: 'math.insert', at: at(1, 7), input: { kind: 'linear', text: 'a+b' } })],
  ['a footnote', (_, at) => ({ type: 'footnote.add', at: at(1, 13), text: 'Seen' })],
  ['a table', (_, at) => ({ type: 'table.insert', at: at(1, 13), rows: 1, columns: 1 })],
]

test.each(amongWords)('%s and whatever somebody else does to the same paragraph both stay', async (_, mine) => {
  // Each of the seven meets all seven, its own kind included, which makes 49 pairs, each with a
  // service and a document of its own.
  for (const [, theirs] of amongWords) {
    const { service, ann, bob } = await writeTogether('Bags', 'All ships sail', '')
    const document = ann!.controller.getDocument()
    const at: Places = (paragraph, offset) => ({ blockId: paragraphsOf(document)[paragraph]!.id, offset })
    service.disconnect('ann')
    ann!.controller.execute(mine(document, at))
    bob!.controller.execute(theirs(document, at))
    await service.settle(bob!)
    service.reconnect('ann')
    await service.settle(ann!, bob!)
    // One entry from each, Bob's first. A change that was given up or recorded twice shows here,
    // even if both documents happened to agree.
    expect(service.log.map(({ participantId }) => participantId)).toEqual(['bob', 'ann'])
    const [texts, others] = [ann!, bob!].map(({ controller }) => controller.getDocument().blocks)
    expect(texts).toEqual(others)
  }
})

test.each([1, 2, 3])('three people who begin in one empty line all write lines of their own (%i)', async (seed) => {
  const pick = random(seed * 6151 + 3)
  const format = { format: 'docx', capabilities: ['docx-replay:8'] }
  const service = new TestService({ ...format, random: () => pick(2 ** 30) / 2 ** 30 })
  const source = openDocument(body('')).save()
  const people = await Promise.all(
    ['ann', 'bob', 'cid'].map(async (name) => {
      const controller = createWordEditorController()
      await controller.loadView(source.slice())
      const client = new DocxCollaboration(controller, service.join(name, { baseRevision: 0 }))
      const start = { blockId: paragraphsOf(controller.getDocument())[0]!.id, offset: 0 }
      controller.execute({ type: 'selection.set', selection: { anchor: start, focus: start } })
      return { controller, client, lines: [`${name} one`, `${name} two`], keys: `${name} one\r${name} two\r` }
    }),
  )
  // Keys, service moves and pauses are mixed until all lines are typed, so people split the one
  // empty paragraph while they don't yet know of each other's lines.
  while (people.some(({ keys }) => keys)) {
    const one = people[pick(3)]!
    if (one.keys) press(one.controller, one.keys[0]!)
    one.keys = one.keys.slice(1)
    if (pick(4) === 0) service.step()
    if (pick(6) === 0) await new Promise((resolve) => setTimeout(resolve))
  }
  await service.settle(...people)
  const texts = people.map(({ controller }) => paragraphsOf(controller.getDocument()).map(paragraphText).join('\r'))
  expect(texts).toEqual([texts[0], texts[0], texts[0]])
  // The two lines of a person must stand directly below each other, with a paragraph end or the
  // end of the text on either side. Who comes first is left open.
  for (const { lines } of people) expect(texts[0]).toMatch(new RegExp(`(^|\r)${lines.join('\r')}(\r|$)`))
  // People take turns, one step each, until nobody has any left. Somebody who has finished earlier
  // is still asked, so `undo` has to bear an empty history.
  for (let step = 0; people.some(({ controller }) => controller.getSnapshot().history.canUndo); step++) {
    people[step % 3]!.controller.undo()
    await service.settle(...people)
  }
  for (const { controller } of people) expect(paragraphsOf(controller.getDocument()).map(paragraphText)).toEqual([''])
})

test('words that somebody writes where another one cuts an empty line stay there', async () => {
  const { service, ann, bob } = await writeTogether('Bags', 'Bikes', 'Boxes')
  // `from` counts paragraphs before the cut and `to` those after it, because the target is looked
  // up only when the text is gone.
  const move = (from: readonly [number, number], to: readonly [number, number]) => {
    const { controller } = bob!
    const document = controller.getDocument()
    const at = (paragraph: number, offset: number) => ({ blockId: paragraphsOf(document)[paragraph]!.id, offset })
    const range = { anchor: at(from[0], 0), focus: at(from[1], 0) }
    const fragment = captureClipboardFragment(document, { kind: 'text', ...range })!
    controller.transact(takeOutCommands(document, fragment, [{ type: 'text.delete', range }]))
    const { id } = paragraphsOf(controller.getDocument())[to[0]]!
    controller.execute({ type: 'fragment.insert', at: { blockId: id, offset: to[1] }, fragment })
  }
  service.disconnect('bob')
  const end = { blockId: paragraphsOf(ann!.controller.getDocument())[1]!.id, offset: 5 }
  ann!.controller.execute({ type: 'text.insert', at: end, text: ' new' })
  // Cuts 'Bags' with its paragraph end and puts it behind 'Bikes', which leaves 'BikesBags', an
  // empty line and 'Boxes'. The second move cuts that empty line and puts it at the top, while
  // Ann's ' new' belongs behind 'Bikes'.
  move([0, 1], [0, 5])
  move([1, 2], [0, 0])
  await service.settle(ann!)
  service.reconnect('bob')
  await service.settle(ann!, bob!)
  const [text, other] = [ann!, bob!].map(({ controller }) => paragraphsOf(controller.getDocument()).map(paragraphText))
  expect(text).toEqual(other)
  // The order of the lines is left open. Both must see the same text, with ' new' in one piece.
  expect(text!.join('')).toContain(' new')
})

type Point = readonly [paragraph: number, offset: number]
/**
 * Something that a person does in their own editor. It holds numbers and no ids, so the tables
 * below can describe it before there is a document.
 */
type Deed = (controller: WordEditorController) => void

/**
 * Counts in the document as it is at this moment. The second step of a deed therefore has to name
 * its place as it is after the first one.
 */
const placeIn = (controller: WordEditorController, [paragraph, offset]: Point): WordPosition => ({
  blockId: paragraphsOf(controller.getDocument())[paragraph]!.id,
  offset,
})

/**
 * Cuts the text between two places and pastes it at a third, which counts in the document after
 * the cut. With 'am1 am2 ' in the second paragraph, moving [1, 4] to [1, 8] to [1, 0] gives 'am2
 * am1 '. The cut and the paste are two steps in the history.
 */
const moves =
  (from: Point, to: Point, place: Point): Deed =>
  (controller) => {
    const document = controller.getDocument()
    const range = { anchor: placeIn(controller, from), focus: placeIn(controller, to) }
    const fragment = captureClipboardFragment(document, { kind: 'text', ...range })!
    controller.transact(takeOutCommands(document, fragment, [{ type: 'text.delete', range }]))
    controller.execute({ type: 'fragment.insert', at: placeIn(controller, place), fragment })
  }

const placesAt = (blockId: string) => ({ anchor: { blockId, offset: 0 }, focus: { blockId, offset: 0 } })

const writes =
  (place: Point, text: string): Deed =>
  (controller) =>
    controller.execute({ type: 'text.insert', at: placeIn(controller, place), text })

/**
 * A range that ends at offset 0 of the next paragraph takes the paragraph end with it: from [0, 4]
 * to [1, 0] no letter goes, but 'Bus ' and 'am1 am2 ' become one line.
 */
const removes =
  (from: Point, to: Point): Deed =>
  (controller) => {
    const range = { anchor: placeIn(controller, from), focus: placeIn(controller, to) }
    controller.execute({ type: 'text.delete', range })
  }

/**
 * Joins a paragraph to the one before it, so the number has to be 1 or more: `joins(1)` turns the
 * first two lines into 'Bus am1 am2 '.
 */
const joins =
  (paragraph: number): Deed =>
  (controller) => {
    const [first, second] = [placeIn(controller, [paragraph - 1, 0]), placeIn(controller, [paragraph, 0])]
    controller.execute({ type: 'paragraph.merge', firstBlockId: first.blockId, secondBlockId: second.blockId })
  }

/**
 * Does something and undoes it at once, before the service has had a turn. There is only one undo,
 * so the deed must be a single step: of `moves` it would take back the paste and leave the cut.
 */
const takenBack =
  (deed: Deed): Deed =>
  (controller) => {
    deed(controller)
    controller.undo()
  }

// In each row the first deed is Bob's, which is recorded first, and the second is Ann's, made
// offline. In the first row Bob swaps the two words of the middle line while Ann moves both to the
// top: they stand there once, and the line they came from is left empty.
test.each<[string, Deed, Deed, readonly string[]]>([
  [
    'words among those that somebody else has moved beside like ones',
    moves([1, 4], [1, 8], [1, 0]),
    moves([1, 0], [1, 8], [0, 0]),
    ['am1 am2 Bus ', '', 'Car '],
  ],
  [
    'words behind a place where somebody else has pasted lines',
    moves([0, 0], [1, 0], [0, 4]),
    writes([1, 8], 'pm3 '),
    ['am1 Bus ', 'am2 pm3 ', 'Car '],
  ],
  [
    'lines from behind words that somebody else has written',
    writes([0, 4], 'Tram '),
    moves([0, 4], [2, 0], [0, 8]),
    ['Bus Tram Car ', 'am1 am2 ', ''],
  ],
  [
    'a paragraph of which somebody else has moved the end',
    moves([0, 4], [1, 8], [1, 4]),
    moves([0, 0], [1, 4], [0, 4]),
    ['Bus ', 'am1 ', 'Car ', 'am2 '],
  ],
  [
    'words that are deleted and brought back before anybody hears of it, in a paragraph that somebody else has joined',
    removes([0, 4], [1, 0]),
    takenBack(removes([1, 0], [1, 4])),
    ['Bus am1 am2 ', 'Car '],
  ],
  [
    'words at the beginning of a paragraph that somebody else has joined and parted again',
    takenBack(removes([0, 0], [1, 0])),
    writes([1, 0], 'Tram '),
    ['Bus ', 'Tram am1 am2 ', 'Car '],
  ],
  [
    'words behind others that were taken back, in paragraphs that somebody else has joined',
    removes([0, 4], [1, 0]),
    (controller) => {
      // 'Tram ' comes and goes again and must leave nothing behind. What remains of Ann's work is
      // that 'am1 ' is deleted, which together with Bob's join gives 'Bus am2 '.
      takenBack(writes([0, 0], 'Tram '))(controller)
      removes([1, 0], [1, 4])(controller)
    },
    ['Bus am2 ', 'Car '],
  ],
  [
    'words in a line that somebody else deletes, brings back and deletes again at that moment',
    writes([0, 4], 'Tram '),
    (controller) => {
      // Deletes the line 'Bus ' with its end, brings it back and, by the redo, deletes it again.
      // As Bob has written 'Tram ' in it, the expected text keeps the whole line.
      takenBack(removes([0, 0], [1, 0]))(controller)
      controller.redo()
    },
    ['Bus Tram ', 'am1 am2 ', 'Car '],
  ],
  [
    'words that were pasted behind others which went with a paragraph end where somebody else has put a line',
    (controller) => {
      // Bob puts a line with 'Tram ' between the first two, just at the paragraph end that Ann
      // deletes.
      controller.execute({ type: 'paragraph.split', at: placeIn(controller, [0, 4]) })
      writes([1, 0], 'Tram ')(controller)
    },
    (controller) => {
      // For Ann the line reads 'Bus am2 ' after this, and 'Car ' goes behind it at 8. In the
      // common text 'am1 ' is there after all, so 'Car ' has to find its place by the words before
      // it and not by the number: 'am1 am2 Car '.
      removes([0, 4], [1, 4])(controller)
      moves([1, 0], [1, 4], [0, 8])(controller)
    },
    ['Bus ', 'Tram ', 'am1 am2 Car ', ''],
  ],
  [
    'words that somebody else has moved, too',
    moves([1, 0], [1, 4], [2, 4]),
    moves([1, 0], [1, 4], [0, 0]),
    ['am1 Bus ', 'am2 ', 'Car '],
  ],
  [
    'lines of which somebody else has moved a part',
    moves([1, 0], [1, 8], [0, 0]),
    moves([0, 4], [2, 0], [0, 8]),
    ['Bus Car ', 'am1 am2 ', ''],
  ],
  [
    'words that somebody else deletes and brings back while they are moved',
    takenBack(removes([1, 0], [1, 4])),
    moves([1, 0], [1, 4], [0, 0]),
    ['am1 Bus ', 'am2 ', 'Car '],
  ],
])('nothing is lost, torn or left behind of %s', async (_, theirs, mine, texts) => {
  const { service, ann, bob } = await writeTogether('Bus ', 'am1 am2 ', 'Car ')
  service.disconnect('ann')
  mine(ann!.controller)
  theirs(bob!.controller)
  await service.settle(bob!)
  service.reconnect('ann')
  await service.settle(ann!, bob!)
  for (const { controller } of [ann!, bob!]) {
    expect(paragraphsOf(controller.getDocument()).map(paragraphText)).toEqual(texts)
  }
})

// Bob's deed comes first in a row here too. In the second row the ranges overlap: he deletes 'Bus
// ', Ann 's ' with the paragraph end. Together they leave nothing of the first line, and 'am1 am2
// ' moves up.
test.each<[string, Deed, Deed, readonly string[]]>([
  ['joins the same paragraphs', joins(1), joins(1), ['Bus am1 am2 ', 'Car ']],
  ['deletes the words before a paragraph end', removes([0, 0], [0, 4]), removes([0, 2], [1, 0]), ['am1 am2 ', 'Car ']],
  ['deletes more of them', removes([0, 4], [2, 0]), removes([1, 4], [1, 8]), ['Bus Car ']],
  ['has joined and deleted them', removes([0, 4], [2, 0]), joins(2), ['Bus Car ']],
])('nobody is told that others are at work when somebody else also %s', async (_, theirs, mine, texts) => {
  const told: unknown[] = []
  const tell = (thing: unknown) => void told.push(thing)
  const { service, ann, bob } = await workTogether(body('Bus ', 'am1 am2 ', 'Car '), { leases: { onRollback: tell } })
  service.disconnect('ann')
  mine(ann!.controller)
  theirs(bob!.controller)
  await service.settle(bob!)
  service.reconnect('ann')
  await service.settle(ann!, bob!)
  for (const { controller } of [ann!, bob!]) {
    expect(paragraphsOf(controller.getDocument()).map(paragraphText)).toEqual(texts)
  }
  // Where both have done the same thing or parts of it, Ann's change must go through with whatever
  // is left to do, so no rollback may be reported.
  expect(told).toEqual([])
})

// Here the first deed is Ann's and the second Bob's, the other way round than in the two tables
// before.
test.each<[string, Deed, Deed, 'undo' | 'redo', readonly string[]]>([
  ['typed below a line that goes', writes([2, 4], 'pm '), removes([1, 0], [2, 0]), 'undo', ['Bus ', 'Car ']],
  [
    'typed where lines are put',
    writes([2, 4], 'pm '),
    moves([0, 0], [1, 0], [1, 4]),
    'undo',
    ['am1 am2 ', 'Car Bus ', ''],
  ],
  [
    'deleted in lines that are joined',
    removes([2, 0], [2, 4]),
    removes([1, 8], [2, 0]),
    'undo',
    ['Bus ', 'am1 am2 Car '],
  ],
  [
    'deleted and brought back in a line that is written in',
    takenBack(removes([1, 8], [2, 4])),
    writes([2, 4], 'pm '),
    'redo',
    ['Bus ', 'am1 am2 ', 'pm '],
  ],
])('a step goes through for what was %s by somebody else at the same time', async (_, mine, theirs, step, texts) => {
  const { service, ann, bob } = await writeTogether('Bus ', 'am1 am2 ', 'Car ')
  service.disconnect('ann')
  mine(ann!.controller)
  theirs(bob!.controller)
  await service.settle(bob!)
  service.reconnect('ann')
  await service.settle(ann!, bob!)
  // The step is taken only when both changes are in the document. In the last row Ann undid her
  // deletion offline, and her redo now has to remove 'Car ' but leave the 'pm ' that Bob wrote
  // behind it, in a line of its own.
  ann!.controller[step]()
  await service.settle(ann!, bob!)
  for (const { controller } of [ann!, bob!]) {
    expect(paragraphsOf(controller.getDocument()).map(paragraphText)).toEqual(texts)
  }
})

test('what is written in a new note stays when somebody steps back in its paragraph at that moment', async () => {
  const { service, ann, bob } = await writeTogether('Bus and tram')
  service.disconnect('ann')
  ann!.controller.execute({ type: 'footnote.add', at: placeIn(ann!.controller, [0, 12]), text: '' })
  const footnoteId = ann!.controller.getDocument().footnotes.at(-1)!.id
  // An edit brings the whole text of the note, so 'As' replaces 'A' and isn't added to it.
  for (const text of ['A', 'As']) ann!.controller.execute({ type: 'footnote.edit', footnoteId, text })
  // Bob changes the paragraph in which the note is anchored, and never the note itself. Ann's note
  // and both edits of it are sent only after that and still have to end with 'As'.
  takenBack(removes([0, 0], [0, 4]))(bob!.controller)
  writes([0, 0], 'Now ')(bob!.controller)
  await service.settle(bob!)
  service.reconnect('ann')
  await service.settle(ann!, bob!)
  for (const { controller } of [ann!, bob!]) {
    expect(paragraphText(paragraphsOf(controller.getDocument())[0]!)).toContain('Now Bus and tram')
    expect(controller.getDocument().footnotes.at(-1)!.text).toBe('As')
  }
})

test('lines that were moved go back to their place, also when somebody formats them at that moment', async () => {
  const { service, ann, bob } = await writeTogether('Bus ', 'am1 ', '', 'Car ')
  moves([1, 0], [3, 0], [0, 4])(ann!.controller)
  await service.settle(ann!, bob!)
  service.disconnect('ann')
  // The range goes to the end of the fourth paragraph, so the lines that Ann has moved are made
  // bold along with the rest.
  const range = { anchor: placeIn(bob!.controller, [0, 0]), focus: placeIn(bob!.controller, [3, 4]) }
  bob!.controller.execute({ type: 'text.format', range, format: { bold: true } })
  // The move consists of a cut and a paste, so it takes two steps back to undo it.
  for (let times = 0; times < 2; times++) ann!.controller.undo()
  await service.settle(bob!)
  service.reconnect('ann')
  await service.settle(ann!, bob!)
  for (const { controller } of [ann!, bob!]) {
    expect(paragraphsOf(controller.getDocument()).map(paragraphText)).toEqual(['Bus ', 'am1 ', '', 'Car '])
  }
})

test.each([
  ['behind a table stays in its cell', 3, ['Bus ', '', 'Tram', '']],
  ['in a table is told to whoever wrote it', 2, ['Bus ', '', '']],
])('what is written %s when somebody cuts all that the cell holds', async (_, place, texts) => {
  const table = (content: string) =>
    `<w:tbl><w:tblPr/><w:tblGrid><w:gridCol w:w="3000"/></w:tblGrid><w:tr><w:tc><w:tcPr/>${content}</w:tc></w:tr></w:tbl>`
  // Counted through, the paragraphs are 'Bus ' (0), 'am1 ' (1), 'am2 ' in the inner table (2),
  // 'Car ' behind that table (3) and an empty one at the end (4). Bob's range from 1 to 3 covers
  // all that the outer cell holds.
  const content = `${body('Bus ')}${table(`${body('am1 ')}${table(body('am2 '))}${body('Car ')}`)}${body('')}`
  const told: unknown[] = []
  const { service, ann, bob } = await workTogether(content, { onTypingKeptOut: (typed) => void told.push(...typed) })
  service.disconnect('ann')
  writes([place, 4], 'Tram')(ann!.controller)
  const range = { anchor: placeIn(bob!.controller, [1, 0]), focus: placeIn(bob!.controller, [3, 4]) }
  bob!.controller.execute({ type: 'text.delete', range, carriedNodeIds: [] })
  await service.settle(bob!)
  service.reconnect('ann')
  await service.settle(ann!, bob!)
  for (const { controller } of [ann!, bob!]) {
    expect(paragraphsOf(controller.getDocument()).map(paragraphText)).toEqual(texts)
  }
  // Behind the inner table 'Tram' still has a cell to stand in. Inside it there is no place left
  // once the table is deleted, so the text has to be handed to `onTypingKeptOut`, as one stretch.
  expect(told).toHaveLength(place === 2 ? 1 : 0)
})

test('cells that are pasted over others take nothing away that somebody has written there meanwhile', async () => {
  const row = (...texts: string[]) =>
    `<w:tr>${texts.map((text) => `<w:tc><w:tcPr/>${body(text)}</w:tc>`).join('')}</w:tr>`
  const content = `<w:tbl><w:tblPr/><w:tblGrid/>${row('Bus', 'Tram')}${row('one', 'two')}</w:tbl>${body('')}`
  const { service, ann, bob } = await workTogether(content)
  service.disconnect('ann')
  const document = ann!.controller.getDocument()
  const [table] = document.blocks
  const cells = table!.type === 'table' ? table!.rows[0]!.cells : []
  // The cells are named by their ids. The places from `placesAt` are merely an empty range at the
  // table, which completes the selection.
  const selection = { ...placesAt(table!.id), kind: 'table', objectIds: cells.map(({ id }) => id) } as const
  const fragment = captureClipboardFragment(document, selection)!
  // The two copied cells would go over 'one' and 'two'. As Bob writes in 'two' at the same time,
  // the expected text has the paste given up as a whole: 'one' isn't replaced either.
  ann!.controller.execute({ type: 'fragment.insert', at: placeIn(ann!.controller, [2, 0]), fragment })
  writes([3, 3], ' words')(bob!.controller)
  await service.settle(bob!)
  service.reconnect('ann')
  await service.settle(ann!, bob!)
  for (const { controller } of [ann!, bob!]) {
    const texts = paragraphsOf(controller.getDocument()).map(paragraphText)
    expect(texts).toEqual(['Bus', 'Tram', 'one', 'two words', ''])
  }
})

test('whoever types over words in which somebody else is writing keeps all letters together', async () => {
  const { service, ann, bob } = await writeTogether('Bus am1 am2 Car')
  service.disconnect('ann')
  const { controller } = ann!
  const range = { anchor: placeIn(controller, [0, 4]), focus: placeIn(controller, [0, 11]) }
  controller.transact([
    { type: 'text.delete', range },
    { type: 'text.insert', at: range.anchor, text: 'T' },
  ])
  // The letters go in singly behind the 'T', at 5 to 8, each as a change of its own that builds on
  // the replacement before it.
  for (const [index, key] of [...'ram '].entries()) writes([0, 5 + index], key)(controller)
  // In Bob's text 8 lies before 'am2', in the middle of the words that Ann types over. They stay
  // for that reason, and 'Tram ' has to stand in one piece before them.
  writes([0, 8], 'pm ')(bob!.controller)
  await service.settle(bob!)
  service.reconnect('ann')
  await service.settle(ann!, bob!)
  for (const one of [ann!, bob!]) {
    expect(paragraphsOf(one.controller.getDocument()).map(paragraphText)).toEqual(['Bus Tram am1 pm am2 Car'])
  }
})

/** Types, deletes, moves, joins, parts or steps, at places between words, which it names by `pick`. */
function doAnything(controller: WordEditorController, pick: (below: number) => number, word: string): void {
  const { history } = controller.getSnapshot()
  // 'b1 b2 b3 ' as second paragraph gives [1, 0], [1, 3], [1, 6] and [1, 9]. Deeds that begin and
  // end at such places never cut through a word.
  const gaps = () =>
    paragraphsOf(controller.getDocument()).flatMap((one, paragraph) =>
      [0, ...[...paragraphText(one).matchAll(/ /g)].map(({ index }) => index + 1)].map((at): Point => [paragraph, at]),
    )
  const places = gaps()
  // The last gap is never the start, so `to` lies one to four gaps behind `from`, or at the last
  // one. This needs at least two gaps in the document.
  const start = pick(places.length - 1)
  const [from, to] = [places[start]!, places[Math.min(start + 1 + pick(4), places.length - 1)]!]
  // Of eight numbers, 0 and 1 write a word, 2 deletes, 3 splits a paragraph, 4 and 5 move text to
  // the very beginning, 6 steps back and 7 steps forward. Without a step to take, the last two do
  // nothing.
  const what = pick(8)
  if (what < 2) writes(from, `${word} `)(controller)
  else if (what === 2) removes(from, to)(controller)
  else if (what === 3) controller.execute({ type: 'paragraph.split', at: placeIn(controller, from) })
  else if (what < 6) moves(from, to, [0, 0])(controller)
  else if (what === 6 ? history.canUndo : history.canRedo) controller[what === 6 ? 'undo' : 'redo']()
}

test.each([1, 2, 3, 4, 5, 6, 7, 8])(
  'words that nobody has deleted are there, whatever three people do (%i)',
  async (seed) => {
    const pick = random(seed * 6151 + 3)
    const service = new TestService({
      format: 'docx',
      capabilities: ['docx-replay:8'],
      random: () => pick(2 ** 30) / 2 ** 30,
    })
    const source = openDocument(body('a1 a2 a3 ', 'b1 b2 b3 ', 'c1 c2 ', 'd1 ', 'e1 e2 ')).save()
    const people = await Promise.all(
      ['ann', 'bob', 'cid'].map(async (name) => {
        const controller = createWordEditorController()
        await controller.loadView(source.slice())
        return { name, controller, client: new DocxCollaboration(controller, service.join(name, { baseRevision: 0 })) }
      }),
    )
    const textOf = ({ controller }: (typeof people)[number]) =>
      paragraphsOf(controller.getDocument()).map(paragraphText).join('\r')
    const wordsOf = (one: (typeof people)[number]) => new Set(textOf(one).match(/\w+/g))
    const known = wordsOf(people[0]!)
    // Words that somebody has taken out at some time. They aren't struck off when an undo brings
    // them back, so such a word may be there at the end or not.
    const removed = new Set<string>()
    for (let step = 0; step < 12; step++) {
      const one = people[pick(3)]!
      const before = wordsOf(one)
      // Only a step in the history may fail in this way, because somebody else's work stands
      // against it. Other errors don't match and end the test.
      try {
        doAnything(one.controller, pick, `w${step}`)
      } catch (error) {
        expect(error).toMatchObject({ details: { reason: 'historyConflict' } })
      }
      // Nothing is awaited between the two looks at the text, so the difference is this person's
      // own doing and not a change that has just come in. A moved word is in both sets and counts
      // as neither new nor removed.
      const after = wordsOf(one)
      for (const word of after) known.add(word)
      for (const word of before) if (!after.has(word)) removed.add(word)
      for (let moves = pick(12); moves > 0; moves--) {
        service.step()
        await Promise.resolve()
      }
      if (pick(6) === 0) {
        // The connection goes and comes back without a pause, but the leases are gone in between,
        // so whatever is still on its way has to get through without them.
        service.disconnect(one.name)
        service.expireLeases()
        service.reconnect(one.name)
      }
    }
    await service.settle(...people)
    const [text, ...others] = people.map(textOf)
    expect(others).toEqual([text, text])
    const left = wordsOf(people[0]!)
    // Every word that anybody has seen must be there, unless it was taken out at least once.
    expect([...known].filter((word) => !left.has(word) && !removed.has(word))).toEqual([])
    // A word that was never seen in any editor right after a deed would be made of torn or joined
    // pieces.
    expect([...left].filter((word) => !known.has(word))).toEqual([])
  },
)
