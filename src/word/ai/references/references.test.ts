/*
 * Drives the assistant's read and write commands on small Word documents and checks both the
 * answers and the resulting text. The strings given to openForAi become blocks p1, p2 and so on,
 * and the commands address them by those ids. Commands in a test build on the state the earlier
 * ones left, so their order matters. Captions, citations, bookmarks, tables of contents, sections
 * and templates are covered, along with two pure functions that judge heading numbers and
 * likeness. Refusals are checked by code, details or message, since a caller has to act on these.
 */
import { expect, test } from 'vitest'
import { at, openForAi } from '../ai.fixture'
import { headingSimilarity, numberingPrefixLength } from '../sections'

/**
 * The near misses matter as much as the hits: a range "1-4", "subFigure", the plural "Figures", a
 * compound "4, 5", a number without a caption and the decimal "3.2" must each be told apart from a
 * plain mention.
 */
const texts = [
  'Intro',
  'See Figure 3 and Table 1-4, not subFigure 3 or Figures 3.',
  'Figure 3: Layout',
  'Figure 4: Rooms',
  'As Figure 4, 5 show; Figure 9 is missing.',
  'Figure 3.2 is no caption.',
]

/**
 * p6 gets the caption style as well, though its text is an ordinary sentence. The tests still
 * count two captions, so the style alone must not make one.
 */
async function openCaptioned() {
  const document = await openForAi(texts)
  await document.write(
    { type: 'style.set', style: { id: 'Caption', name: 'caption' } },
    { type: 'paragraph.format', blockIds: ['p1'], format: { styleId: 'Heading1' } },
    { type: 'paragraph.format', blockIds: ['p3', 'p4', 'p6'], format: { styleId: 'Caption' } },
  )
  return document
}

test('typed captions become fields, and the text follows them', async () => {
  const { write, read, texts: now } = await openCaptioned()
  const { semantic } = await write({ type: 'caption.normalize', labels: ['Figure'] })
  // Arrays are compared by length too, so "Figure 4" must be the only skipped place: "Figure 9" is
  // not reported here. Captions p3 and p4 are the two converted, and the mention in p2 is the one
  // linked.
  expect(semantic).toMatchObject({
    converted: 2,
    linked: 1,
    numberMap: [
      { label: 'Figure', authored: '3', current: '1' },
      { authored: '4', current: '2' },
    ],
    skipped: [{ text: 'Figure 4', reason: 'compound' }],
  })
  // Fields count from 1 in document order, so the typed 3 and 4 become 1 and 2. The mention in p2
  // moves from 3 to 1 with its caption, while "Table 1-4" stays because only Figure was asked for.
  expect(now().slice(1, 4)).toEqual([
    'See Figure 1 and Table 1-4, not subFigure 3 or Figures 3.',
    'Figure 1: Layout',
    'Figure 2: Rooms',
  ])
  // A caption typed after the conversion stays plain text and is listed first, by its place, ahead
  // of the two that are fields.
  await write({ type: 'paragraph.insert', before: 'p3', id: 'new', text: 'Figure 1: First' })
  expect(await read({ type: 'captions.get' })).toMatchObject({
    total: 3,
    items: [{ blockId: 'new', kind: 'plainText' }, { kind: 'sequence', text: 'Layout' }, { kind: 'sequence' }],
  })
  expect((await read({ type: 'references.mentions.get', includeResolved: true })).items[0]).toMatchObject({
    alreadyField: true,
  })
})

test('numbers can stay as written, and references be made one by one', async () => {
  const { write, read, texts: now } = await openCaptioned()
  // With linkMentions off, the mentions stay plain text, which leaves "Figure 4" in p5 free for
  // the explicit link below.
  await write({ type: 'caption.normalize', labels: ['Figure'], numbering: 'preserve', linkMentions: false })
  expect(now()[3]).toBe('Figure 4: Rooms')
  const item = {
    find: { blockId: 'p5', text: 'Figure 4' },
    target: { caption: { label: 'Figure', number: 4 } },
    insertAs: 'captionText',
  }
  await write({ type: 'reference.link', items: [item] })
  // The caption's own words, "Rooms", replace "Figure 4". This is the place that was skipped as
  // compound in the test before; naming it explicitly gets it linked, and ", 5" stays as typed.
  expect(now()[4]).toBe('As Rooms, 5 show; Figure 9 is missing.')
  expect(await read({ type: 'references.audit' })).toMatchObject({
    fields: { issues: 0 },
    captions: { total: 2, plainText: 0 },
  })
  // The letter "e" occurs several times in p2, so the text to find does not name a single place.
  await expect(
    write({ type: 'reference.link', items: [{ ...item, find: { blockId: 'p2', text: 'e' } }] }),
  ).rejects.toMatchObject({
    code: 'AmbiguousTarget',
  })
})

test('written citations follow the sources and their style', async () => {
  const { write, read, texts: now } = await openForAi(['Shown in [1] and [2, 9].', 'Also (Miller).'])
  const source = {
    id: 'mil',
    type: 'book',
    title: 'Quays',
    author: [{ family: 'Miller' }],
    issued: { 'date-parts': [[2001]] },
  }
  await write({ type: 'citation.source.upsert', source })
  // The map covers number 1 only. "[2, 9]" is left alone as a whole and reported, not linked in
  // part.
  const { semantic } = await write({ type: 'citation.link', map: [{ number: 1, sourceId: 'mil' }] })
  expect(semantic).toMatchObject({ linked: 1, skipped: [{ text: '[2, 9]', reason: 'unmapped' }] })
  // A citation without a number can't be reached through the map, so it is named by its block and
  // text.
  await write({ type: 'citation.link', items: [{ find: { blockId: 'p2', text: '(Miller)' }, sourceIds: ['mil'] }] })
  await write({ type: 'citation.style.set', styleId: 'ieee' }, { type: 'citation.updateAll' })
  // Both places cite the same source, so after the update under the numeric style "(Miller)" reads
  // "[1]", the same as the first one.
  expect(now()).toEqual(['Shown in [1] and [2, 9].', 'Also [1].'])
  const { citations } = await read({ type: 'context.get', include: ['citations'] })
  expect(citations).toMatchObject({ styleId: 'ieee', fields: [{ text: '[1]', sourceIds: ['mil'] }, {}] })
  // The refusal for an unknown source names the command that adds one, so that the caller knows
  // the next step.
  await expect(write({ type: 'citation.link', map: [{ number: 2, sourceId: 'gone' }] })).rejects.toThrow(
    'citation.source.upsert',
  )
})

test('a section that is not found names those that are near', async () => {
  const { read } = await openCaptioned()
  const ask = (section: object) => read({ type: 'section.blocks.get', section })
  // "Intro" is the only heading, so its section runs to the end of the document and holds all six
  // blocks.
  expect(await ask({ heading: 'Intro' })).toMatchObject({ total: 6, items: [{ text: 'Intro' }, {}, {}, {}, {}, {}] })
  // Selection wants the exact text, so "1. intro" fails. Without number and case it equals
  // "Intro", which makes that heading the candidate.
  await expect(ask({ heading: '1. intro' })).rejects.toMatchObject({
    details: { candidates: [{ heading: 'Intro', blockId: 'p1' }] },
  })
  // p3 is a caption below the heading, not a heading itself, so the refusal points to the block of
  // the enclosing section.
  await expect(ask({ blockId: 'p3' })).rejects.toThrow('Target that blockId instead')
})

// Digits may stand without a closing mark, but letters need a point, a bracket or a group such as
// ".1". So "IV Scope" gives 0 while "IV) Scope" gives 3, and "IIII." fails because it is not how 4
// is written.
test.each([
  ['1.2 Scope', 3],
  ['1a Scope', 0],
  ['I. Scope', 2],
  ['I.1 Scope', 3],
  ['IV) Scope', 3],
  ['IV Scope', 0],
  ['IIII. Scope', 0],
])('the number of "%s" takes %i characters', (text, length) => {
  expect(numberingPrefixLength(text, 0)).toBe(length)
})

test('headings are alike by their words', () => {
  expect(headingSimilarity('2. Scope of work', 'Scope of Work')).toBe(1)
  // Shared words alone give 2 * 1 / (1 + 3) = 0.5. Being contained in the longer heading lifts
  // this to 0.6 + 0.35 * 5 / 13, about 0.73.
  expect(headingSimilarity('Scope', 'Scope of work')).toBeGreaterThan(0.6)
  expect(headingSimilarity('Scope', 'Prices')).toBe(0)
})

test('templates are filled and rid of their instructions', async () => {
  const { write, read, texts: now, controller } = await openForAi(['Title', 'Write your name.', '', 'End'])
  await write(
    { type: 'contentControl.insert', blockIds: ['p2'], tag: 'hint' },
    { type: 'contentControl.insert', blockIds: ['p3'], tag: 'name' },
  )
  const slots = [
    { key: 'hint', controlTag: 'hint', kind: 'instruction' },
    { key: 'name', controlTag: 'name', kind: 'content', required: true, role: 'body' },
  ]
  await write({ type: 'template.profile.set', profile: { key: 'letter', slots } })
  // The instruction never asks for content, while the required slot does because its paragraph is
  // empty.
  expect(
    (await read({ type: 'template.slots.get', profile: 'letter' })).items.map((slot: any) => slot.needsContent),
  ).toEqual([false, true])
  const fill = {
    type: 'template.fill',
    profile: 'letter',
    slots: [{ key: 'name', paragraphs: ['1. Ann'] }],
    mode: 'fillEmpty',
  }
  // The slot's role has no style yet, so the fill is refused until the binding below gives it one.
  await expect(write(fill)).rejects.toThrow('role body is unbound')
  await write({ type: 'style.roles.bind', bindings: [{ role: 'body', styleId: 'Heading2' }] })
  await write(fill)
  await write({ type: 'template.stripInstructions', profile: 'letter', keys: ['hint'] })
  expect(now()).toEqual(['Title', '1. Ann', 'End'])
  // Stripping removed the hint's paragraph, so the filled one has moved up to index 1. It carries
  // the style bound to its role.
  expect(controller.getDocument().blocks[1]).toMatchObject({ styleId: 'Heading2' })
  // The slot now holds text, and repeating the same fillEmpty command is refused.
  await expect(write(fill)).rejects.toMatchObject({ code: 'PreconditionFailed' })
})

test('a new caption is found by its key', async () => {
  const { write, texts: now } = await openForAi(['As we will see.', 'A drawing'])
  const caption = { type: 'caption.insert', target: 'p2', label: 'Figure', text: 'The house', key: 'house' }
  // The found words are prose rather than a typed number, and replace lets the reference take
  // their place.
  const item = { find: { blockId: 'p1', text: 'we will see' }, target: { key: 'house' }, replace: true }
  const { captionTargets } = await write(caption)
  await write({ type: 'reference.link', items: [item] })
  const { labelAndNumber } = captionTargets[0]
  // The spread supplies the target, and whatever it sets wins over the insertAs before it. p2 ends
  // with "Figure 1" alone, not with the whole caption. Offset 9 is the end of "A drawing".
  await write({ type: 'reference.insert', at: at('p2', 9), insertAs: 'entireCaption', ...labelAndNumber })
  expect(now()).toEqual(['As Figure 1.', 'A drawingFigure 1', 'Figure 1 The house'])
  // The key already belongs to the first caption, so running the same command again is a conflict.
  await expect(write(caption)).rejects.toMatchObject({ code: 'KeyConflict', commandIndex: 0 })
})

test('a bookmark is referred to by its name, also where that looks like an id', async () => {
  const { write, texts: now } = await openForAi(['First', 'Second'])
  // "p1" is also the id of a block. Both names must lead to the marked word in p2, so "Second" is
  // added twice behind "First".
  for (const name of ['b1', 'p1']) {
    const marked = { anchor: at('p2', 0), focus: at('p2', 6) }
    await write({ type: 'bookmark.add', range: marked, name })
    await write({ type: 'reference.insert', at: at('p1', 5), targetType: 'bookmark', targetId: name, insertAs: 'text' })
  }
  expect(now()[0]).toBe('FirstSecondSecond')
})

test('a table of contents is known to be out of date', async () => {
  const { write, read, controller } = await openForAi(['Beginning', 'Text', 'End'])
  const heading = { type: 'paragraph.format', blockIds: ['p1', 'p3'], format: { styleId: 'Heading1' } }
  await write(heading, { type: 'toc.insert', afterBlockId: 'p1' })
  // p2 is not a heading, so changing its text leaves the table up to date; p3 is one, and changing
  // it does not.
  expect(await write({ type: 'paragraph.setText', blockId: 'p2', text: 'Words' })).not.toHaveProperty('tocStale')
  expect(await write({ type: 'paragraph.setText', blockId: 'p3', text: 'Finish' })).toMatchObject({ tocStale: true })
  const context = await read({ type: 'context.get', include: ['references.generatedLists'] })
  expect(context).toMatchObject({ tocStale: true })
  const [{ id: listId }] = context['references'].generatedLists.items
  expect(listId).toMatch(/^[a-z]+\d+$/)
  expect(await write({ type: 'toc.update', listId, mode: 'entire' })).not.toHaveProperty('tocStale')
  // The first undo takes back the update of the table, the second the new text of p3. Table and
  // headings then agree again, so nothing is stale.
  controller.undo()
  controller.undo()
  expect(await read({ type: 'context.get' })).not.toHaveProperty('tocStale')
})

test('a section whose number is typed is not taken for the entry of a list with that number', async () => {
  const lines = ['Section 1: Scope', 'See Section 1, and Section 2 below.', 'Buy', 'Sell']
  const { write, read, texts: now } = await openForAi(lines)
  await write(
    { type: 'paragraph.format', blockIds: ['p1'], format: { styleId: 'Heading1' } },
    { type: 'paragraph.format', blockIds: ['p3', 'p4'], format: { listType: 'decimal' } },
  )
  // "Buy" and "Sell" are numbered 1 and 2 by their list. Number 1 is also typed in the heading, so
  // "Section 1" stays unresolved rather than going to "Buy".
  const { items } = await read({ type: 'references.mentions.get', headingLabels: ['Section'] })
  expect(items.map((one: any) => `${one.blockId} ${one.text} ${one.resolution.status}`)).toEqual([
    'p2 Section 1 unresolved',
    'p2 Section 2 resolved',
  ])
  await write({ type: 'reference.link', headingLabels: ['Section'] })
  expect(now().slice(0, 2)).toEqual(lines.slice(0, 2))
})

test('a table that is counted with the figures is referred to as a table', async () => {
  const { write, read, texts: now } = await openForAi(['As Table 1 shows.', 'Table : Prices'])
  // Offset 6 lies between "Table " and the colon, so the caption reads "Table 1: Prices" while its
  // field counts under the identifier Figure.
  await write({ type: 'field.insert', at: at('p2', 6), field: 'sequence', identifier: 'Figure' })
  const { items } = await read({ type: 'captions.get', labels: ['Table'] })
  // The label comes from the caption's text, not from the identifier of its field; otherwise
  // linking by "Table" would find nothing.
  expect(items).toMatchObject([{ label: 'Table', kind: 'sequence', currentNumber: '1' }])
  expect(await write({ type: 'reference.link', labels: ['Table'] })).toMatchObject({ semantic: { linked: 1 } })
  expect(now()[0]).toBe('As Table 1 shows.')
})
