import { type TextChange, typedChanges } from '@/text/differences'

/** The pieces of a text after changes. What comes in looks like what stood there, or before it. */
export const changedPieces = (pieces: readonly string[], text: string): readonly string[] =>
  typedChanges(pieces.join(''), text).reduceRight(withChange, pieces)

function withChange(pieces: readonly string[], { start, end, text }: TextChange): readonly string[] {
  let [at, isPlaced] = [0, false]
  return pieces.map((piece, index) => {
    const from = at
    at += piece.length
    const isHere = !isPlaced && (start < at || (start === end && start === at) || index === pieces.length - 1)
    isPlaced ||= isHere
    const [head, tail] = [start - from, end - from].map((place) => Math.max(0, place))
    return piece.slice(0, head) + (isHere ? text : '') + piece.slice(tail)
  })
}
