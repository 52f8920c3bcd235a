import { decideRevisions } from '../track/resolve'
import type { CommandFamily } from './family'

export const reviewCommands: CommandFamily = {
  'revision.accept': (edit, { revisionIds }) => decideRevisions(edit, revisionIds, true),
  'revision.reject': (edit, { revisionIds }) => decideRevisions(edit, revisionIds, false),
}
