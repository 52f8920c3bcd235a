/*
 * Checks in a real layout how places and lines of a drawn diagram are matched with the texts of
 * its nodes. The markup differs from those texts on purpose: it has bullets and lacks the space at
 * which a line breaks. Tests that measure or read computed styles put their markup into the
 * document first and remove it afterwards.
 */
import { expect, test } from 'vitest'
import { diagramLineAt, diagramLines, diagramWordAt, lettersToType } from './diagram-lines'

test.each([
  ['Not', 'Not'],
  ['known', 'known'],
  ['Title', 'Title'],
])('a double click on "%s" in a diagram chooses that word', (under, wanted) => {
  const text = 'Title: Not just\nknown risks'
  const line = document.createElement('p')
  line.innerHTML = '<span>•</span><span>Title: <u>Not</u> just</span><br><span>known risks</span>'
  document.body.append(line)
  const range = document.createRange()
  const walker = document.createTreeWalker(line, NodeFilter.SHOW_TEXT)
  // Stops at the first text node with the word in it, so a word in the table must lie within one
  // text node. On the o of "known", 16 letters come before it; less 1 for the bullet, that is
  // letter 15 of the text without spaces, at place 18.
  while (!walker.nextNode()?.textContent?.includes(under));
  const at = (walker.currentNode as Text).data.indexOf(under)
  range.setStart(walker.currentNode, at)
  range.setEnd(walker.currentNode, at + under.length)
  const { left, top, width, height } = range.getBoundingClientRect()
  const point = { clientX: left + width / 2, clientY: top + height / 2 }
  const found = diagramWordAt({ node: { id: '1', text }, shape: line, line }, point)
  expect(found && text.slice(...found)).toBe(wanted)
  line.remove()
})

test('each line of a shape belongs to its own node, also where every line was laid out as a shape', () => {
  const texts = ['Peas', 'Beans', 'Peas']
  const nodes = texts.map((text, index) => ({ id: String(index), text }))
  const connections = nodes.map(({ id }) => ({
    type: 'presOf',
    sourceId: id,
    targetId: 'box',
    targetOrder: Number(id),
  }))
  const shape = (inner: string) => `<div class="qrn-kit-pptx-part" data-diagram-shape-id="box">${inner}</div>`
  const lines = texts.map((text) => `<p>• ${text}</p>`)
  // First one shape holds all lines, then an empty shape is followed by one for each line, all
  // with the same id. There, lines find their nodes by their words, and a node that is taken is
  // passed over, so the second "Peas" gets node 2.
  for (const markup of [shape(lines.join('')), shape('') + lines.map(shape).join('')]) {
    const drawn = document.createElement('div')
    drawn.innerHTML = markup
    const found = diagramLines({ points: texts, nodes, connections }, drawn)
    expect(found.map(({ node }) => node.id)).toEqual(['0', '1', '2'])
  }
})

test('a press on a shape beside its words, which are drawn in a shape of their own, finds their line', () => {
  const nodes = [{ id: 'garden', text: 'Garden' }]
  const connections = [{ type: 'presOf', sourceId: 'garden', targetId: 'box', targetOrder: 0 }]
  const shape = (inset: number, inner: string) =>
    `<div class="qrn-kit-pptx-part" data-diagram-shape-id="box" style="position: fixed; inset: ${inset}px">${inner}</div>`
  const drawn = document.createElement('div')
  // The press at 5, 5 meets the outer shape only. That one gives an entry without a line, which
  // counts as infinitely far away, so the entry with the words wins.
  drawn.innerHTML = shape(0, '') + shape(20, '<p>Garden</p>')
  document.body.append(drawn)
  const found = diagramLineAt({ points: ['Garden'], nodes, connections }, drawn, { clientX: 5, clientY: 5 })
  expect(found?.line?.textContent).toBe('Garden')
  drawn.remove()
})

test('letters look as they are drawn while somebody types in their line, which broke at a space', () => {
  const line = document.createElement('p')
  line.innerHTML =
    '<span data-bullet>• </span><span style="font-size: 20px">The 3</span><sup style="font-size: 10px">rd</sup><b style="font-size: 20px">hive</b>'
  document.body.append(line)
  const field = document.createElement('div')
  // Sizes are relative to the field's 20 pixels, so 10 becomes 0.5em. The space before "hive"
  // isn't drawn and takes the look of the letter before it, hence "rd " with a space. The line
  // must still be in the document here, as its computed styles are read.
  field.append(...lettersToType({ node: { id: 'a', text: 'The 3rd hive' }, shape: line, line }, 20))
  line.remove()
  const pieces = Array.from(field.children, (one) => [one.textContent, (one as HTMLElement).style.fontSize])
  expect(pieces).toEqual([
    ['The 3', '1em'],
    ['rd ', '0.5em'],
    ['hive', '1em'],
  ])
})
