import { holdName } from './hold-name'

interface SnapshotPlace {
  readonly documentId: string
  readonly format: string
}

const lockOf = ({ format, documentId }: SnapshotPlace): string => `vornhall.recovery.${format}.${documentId}`

/** So many snapshots of documents with the same name live side by side. */
const MOST_PLACES = 8

/** Two documents of one name, or two windows with the same one, never write over each other's snapshots. */
export const snapshotPlaces = (documentId: string): readonly string[] =>
  Array.from({ length: MOST_PLACES }, (_, index) => (index === 0 ? documentId : `${documentId} #${index + 1}`))

/** Takes the place of a snapshot for this window, so that no other one writes over it or removes it meanwhile. */
export const holdSnapshot = (place: SnapshotPlace): Promise<(() => void) | undefined> => holdName(lockOf(place))

/** Tells the snapshots that some window of this browser holds. */
export async function heldSnapshots(): Promise<(place: SnapshotPlace) => boolean> {
  const { held = [] } = (await globalThis.navigator?.locks?.query()) ?? {}
  const names = new Set(held.map(({ name }) => name))
  return (place) => names.has(lockOf(place))
}
