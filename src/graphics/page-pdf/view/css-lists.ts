/** Parts of a list that commas separate, but not those within brackets. */
export function parts(list: string): string[] {
  const found: string[] = []
  let depth = 0
  let start = 0
  for (let index = 0; index <= list.length; index++) {
    const sign = list[index]
    if (sign === '(') depth++
    else if (sign === ')') depth--
    else if ((sign === ',' || sign === undefined) && depth === 0) {
      found.push(list.slice(start, index).trim())
      start = index + 1
    }
  }
  return found
}
