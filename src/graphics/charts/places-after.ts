import { shortestEditScript } from '@/text/differences'

/** Where the lines with these names stand afterwards. One in the place of another is that one with a new name. */
export function placesAfter(names: readonly string[], after: readonly string[]): readonly (number | undefined)[] {
  const places: (number | undefined)[] = names.map(() => undefined)
  const [gone, added]: [number[], number[]] = [[], []]
  let [from, to] = [0, 0]
  const pair = () => {
    for (const [index, place] of gone.splice(0).entries()) places[place] = added[index]
    added.length = 0
  }
  for (const { kind } of shortestEditScript(names, after)) {
    if (kind === 'delete') gone.push(from++)
    else if (kind === 'insert') added.push(to++)
    else {
      pair()
      places[from++] = to++
    }
  }
  pair()
  return places
}
