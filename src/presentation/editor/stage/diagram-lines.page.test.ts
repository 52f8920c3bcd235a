import { expect, test } from 'vitest'
import { diagramWordAt } from './diagram-lines'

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
