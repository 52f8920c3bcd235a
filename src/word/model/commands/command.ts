import { controlCommands } from './controls'
import { drawingCommands } from './drawings'
import { historyCommands } from './history'
import { listCommands } from './lists'
import { objectCommands } from './objects'
import { paragraphCommands } from './paragraphs'
import { referenceCommands } from './references'
import { reviewCommands } from './review'
import type { DocxCommandRow, PayloadOf } from './row'
import { sectionCommands } from './sections'
import { tableCommands } from './tables'
import { textCommands } from './text'

/** The closed vocabulary of changes to a Word document. Capability reports name them in this order. */
const rows = {
  ...textCommands,
  ...controlCommands,
  ...paragraphCommands,
  ...sectionCommands,
  ...listCommands,
  ...historyCommands,
  ...tableCommands,
  ...objectCommands,
  ...drawingCommands,
  ...referenceCommands,
  ...reviewCommands,
}

type Rows = typeof rows
export type DocxCommandType = keyof Rows
/** The part of a document, or of the session, that a command aims at. */
export type CommandTargetDomain = Rows[DocxCommandType]['aims']

/** Every change travels as one of these: a gesture, an AI write, a replay, an undo step, even a change of selection. */
export type DocxCommand<Type extends DocxCommandType = DocxCommandType> = {
  [Key in Type]: { readonly type: Key } & PayloadOf<Rows[Key]>
}[Type]

type Row = Omit<DocxCommandRow<DocxCommand>, 'aims'> & { readonly aims: CommandTargetDomain }

/** What is known of each command, one row for each. */
export const commandRows = rows as unknown as Readonly<Record<DocxCommandType, Row>>

export const commandRow = ({ type }: Pick<DocxCommand, 'type'>): Row => commandRows[type]

/** Whether commands set nothing but how people may work on the document. */
export const areSwitches = (commands: readonly DocxCommand[]): boolean =>
  commands.every((command) => commandRow(command).isSwitch)

/** The types whose rows say so. */
export const commandTypesWith = (test: (row: Row) => unknown): ReadonlySet<string> =>
  new Set(Object.entries(commandRows).flatMap(([type, row]) => (test(row) ? [type] : [])))
