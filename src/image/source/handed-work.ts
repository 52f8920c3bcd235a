import type { ImageEditState } from '../model'

/**
 * What was done to a picture when the window became so narrow that the editor for phones takes the place of the other
 * one, or wide again.
 */
export interface HandedWork {
  /** What the state belongs to. */
  readonly picture: Blob
  readonly state: ImageEditState
  /** The state in which it was saved or opened, as a key; empty when no file has the picture. */
  readonly savedKey: string
  /** Later ones are higher. */
  readonly revision: number
  /** Since when nobody else has worked on it, as an ISO date. */
  readonly since: string
}

type Layout = 'phone' | 'wide'

let left: { readonly source: unknown; readonly to: Layout; readonly work: HandedWork } | undefined

/**
 * An editor that goes away leaves its work to the one that takes its place at once; there may be none. The source is what
 * both were given, nothing for a new picture.
 */
export function handOver(source: unknown, to: Layout, work: HandedWork): void {
  const leaving = { source, to, work }
  left = leaving
  setTimeout(() => left === leaving && (left = undefined))
}

/** For an editor that is being made: the work that the other one has left. */
export function takeOver(source: unknown, layout: Layout): HandedWork | undefined {
  if (!left || left.source !== source || left.to !== layout) return undefined
  const { work } = left
  left = undefined
  return work
}
