import { foldService } from '@codemirror/language'
import type { EditorState } from '@codemirror/state'

/** How far the end of a block is looked for, in lines. */
const longestBlock = 5000
const tabWidth = 4

/** Lines that are deeper indented than the one above them fold away under it, whatever the language. */
export const foldByIndent = foldService.of((state, lineStart) => {
  const first = state.doc.lineAt(lineStart)
  const depth = indentation(state, first.number)
  if (depth === undefined) return null
  let last = first.number
  const limit = Math.min(state.doc.lines, first.number + longestBlock)
  for (let number = first.number + 1; number <= limit; number++) {
    const deeper = indentation(state, number)
    if (deeper === undefined) continue
    if (deeper <= depth) break
    last = number
  }
  // The editor counts a line that is folded already together with what hides under it.
  return last > first.number ? { from: first.to, to: state.doc.line(last).to } : null
})

/** Columns before the first character; nothing for an empty line. */
function indentation({ doc }: EditorState, number: number): number | undefined {
  const { from, to } = doc.line(number)
  const start = doc.sliceString(from, Math.min(to, from + 200))
  const blank = /^[ \t]*/.exec(start)![0]
  if (blank.length === start.length) return undefined
  let columns = 0
  for (const character of blank) columns += character === '\t' ? tabWidth - (columns % tabWidth) : 1
  return columns
}
