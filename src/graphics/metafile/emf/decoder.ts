import type { BinaryReader } from '../binary-reader'
import type { MetafileCommand } from '../command'
import type { EmfPlusParseState } from '../emf-plus/parse-state'

export interface EmfContext {
  readonly charset: string
  readonly plus: EmfPlusParseState
}

/** Turns a whole record into its command, or gives none when the record makes no sense. */
export type EmfDecoder = (reader: BinaryReader, context: EmfContext) => MetafileCommand | undefined

export type EmfDecoders = Readonly<Record<number, EmfDecoder>>

/** More elements of a list than this are never read. */
export const MAX_COUNT = 1_000_000
