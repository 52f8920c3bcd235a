/** The pieces of a text after a change in one place. What comes in looks like what stood there, or before it. */
export function changedPieces(pieces: readonly string[], text: string): string[] {
  const old = pieces.join('')
  const most = Math.min(old.length, text.length)
  let start = 0
  while (start < most && old[start] === text[start]) start++
  let end = 0
  while (end < most - start && old[old.length - 1 - end] === text[text.length - 1 - end]) end++
  const added = text.slice(start, text.length - end)
  const isInserted = start === old.length - end
  let [at, isPlaced] = [0, false]
  return pieces.map((piece, index) => {
    const from = at
    at += piece.length
    const isHere = !isPlaced && (start < at || (isInserted && start === at) || index === pieces.length - 1)
    isPlaced ||= isHere
    const [head, tail] = [start - from, old.length - end - from].map((place) => Math.max(0, place))
    return piece.slice(0, head) + (isHere ? added : '') + piece.slice(tail)
  })
}
