/** Where a query stands in an element's text, whatever elements it runs through. Letter case doesn't count. */
export function findTextRanges(element: Element, query: string): Range[] {
  if (!query) return []
  const walker = document.createTreeWalker(element, NodeFilter.SHOW_TEXT)
  const nodes: { readonly node: Text; readonly start: number }[] = []
  let text = ''
  while (walker.nextNode()) {
    const node = walker.currentNode as Text
    nodes.push({ node, start: text.length })
    text += node.data
  }
  const wanted = query.toLocaleLowerCase()
  const lower = text.toLocaleLowerCase()
  // A few letters change their length with their case: then offsets would be off.
  if (lower.length !== text.length) return []
  const ranges: Range[] = []
  for (let at = lower.indexOf(wanted); at >= 0; at = lower.indexOf(wanted, at + Math.max(1, wanted.length))) {
    const range = document.createRange()
    const place = (offset: number, isEnd: boolean) =>
      nodes.findLast(({ start }) => (isEnd ? start < offset : start <= offset)) ?? nodes[0]!
    const [first, last] = [place(at, false), place(at + wanted.length, true)]
    range.setStart(first.node, at - first.start)
    range.setEnd(last.node, at + wanted.length - last.start)
    ranges.push(range)
  }
  return ranges
}
