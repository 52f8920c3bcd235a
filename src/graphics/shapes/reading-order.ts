import type { Box } from './arrangement'

/** What lies on another one is read after it, and side by side the given order counts. */
const isAbove = (one: Box, other: Box) =>
  one.y < other.y &&
  one.y + one.height <= other.y + other.height / 2 &&
  one.x < other.x + other.width &&
  other.x < one.x + one.width

/** Elements as they are read, columns one after the other. Their own order says what covers what. */
export function inReadingOrder<T extends Box>(elements: readonly T[]): readonly T[] {
  const read = new Set<T>()
  /** How many that are read before each are still to come. */
  const left = elements.map((one) => elements.filter((other) => isAbove(other, one)).length)
  const free = () => elements.find((one, index) => left[index] === 0 && !read.has(one))
  for (let next = free(); next; next = free()) {
    read.add(next)
    for (const [index, other] of elements.entries()) if (isAbove(next, other)) left[index]!--
  }
  return [...read]
}
