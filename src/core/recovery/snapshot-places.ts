import { holdName } from './hold-name'

interface SnapshotPlace {
  readonly documentId: string
  readonly format: string
}

const lockOf = ({ format, documentId }: SnapshotPlace): string => `vornhall.recovery.${format}.${documentId}`

/** Takes the place of a snapshot for this window, so that no other one writes over it or removes it meanwhile. */
export const holdSnapshot = (place: SnapshotPlace): Promise<(() => void) | undefined> => holdName(lockOf(place))

/** Tells the snapshots that some window of this browser holds. */
export async function heldSnapshots(): Promise<(place: SnapshotPlace) => boolean> {
  const { held = [] } = (await globalThis.navigator?.locks?.query()) ?? {}
  const names = new Set(held.map(({ name }) => name))
  return (place) => names.has(lockOf(place))
}
