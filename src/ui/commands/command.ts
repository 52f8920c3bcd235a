import type { EditorI18nHolder, IconName, TextIn, TextKey } from '@/ui/base'
import type { MenuItem } from '@/ui/menu'

/** What commands need of an editor, whatever else it has. */
export interface CommandEditor {
  readonly i18n: EditorI18nHolder
  /** Called before each command that runs, to give the keyboard back to the document say. */
  readonly beforeCommand?: () => void
}

/** True, or the key of the text that says why not. */
export type Condition<Editor> = (editor: Editor) => true | TextKey

/** Everything about one command but its name. It does something, or opens a menu of others. */
export type CommandFacts<Editor> = {
  /** The key of its text; or a function that gives the text itself, where it depends on the document. */
  readonly text: TextKey | ((editor: Editor) => string)
  /** The key of a longer text, for the list of commands, where no group or menu says what it is about. */
  readonly fullText?: TextKey
  /** The key of a text that explains it. */
  readonly hint?: TextKey
  /** Other words by which people look for it, parted by commas. */
  readonly keywords?: string
  readonly icon?: IconName
  /** What its menu entry shows besides. */
  readonly entry?: Pick<MenuItem, 'description' | 'previewStyle' | 'previewText' | 'sectionLabel' | 'swatch'>
  /** "Ctrl+Shift+G", where Ctrl stands for Cmd too. The first is shown to people. */
  readonly keys?: readonly string[]
  /** What must hold for it to run. The first condition that doesn't says why. */
  readonly can?: readonly Condition<Editor>[]
  /** For a command that is on or off. */
  readonly isOn?: (editor: Editor) => boolean
  /** It takes something away. */
  readonly isDanger?: boolean
  /** Ribbon, menus and keys offer it, and people find it by its name; it stands in no list, nor in the host's. */
  readonly isUnlisted?: boolean
} & (
  | { readonly run: (editor: Editor) => unknown; readonly children?: (editor: Editor) => CommandMenu<Editor> }
  | { readonly run?: (editor: Editor) => unknown; readonly children: (editor: Editor) => CommandMenu<Editor> }
)

/** One thing that people can do. Keys, ribbon, menus and the list of commands all go by this row. */
export type Command<Editor> = CommandFacts<Editor> & {
  /** Its name, "arrange.group". Hosts put the format before it. */
  readonly id: string
}

/** Sections parted by lines. What is false or missing isn't offered, and an empty section leaves no line. */
export type CommandMenu<Editor> = readonly (readonly (Command<Editor> | false | undefined)[])[]

/** It begins with the category under which the command is listed: "arrange.group". */
export type CommandName = `${TextIn<'commandPalette.category'>}.${string}`

/** Commands by their names. */
export type CommandTable<Editor, Id extends CommandName = CommandName> = Readonly<Record<Id, Command<Editor>>>

/**
 * Gives the function that makes tables of commands for one kind of editor. It takes rows by their names, and what all
 * of them have in common, unless a row says otherwise.
 */
export const commandTables =
  <Editor extends CommandEditor>() =>
  <Id extends CommandName>(
    rows: { readonly [Name in Id]: CommandFacts<Editor> },
    shared: Partial<Pick<CommandFacts<Editor>, 'can' | 'isUnlisted'>> = {},
  ): CommandTable<Editor, Id> =>
    Object.fromEntries(
      Object.entries<CommandFacts<Editor>>(rows).map(([id, facts]) => [id, { ...shared, ...facts, id }]),
    ) as CommandTable<Editor, Id>

export const commandText = <Editor extends CommandEditor>(editor: Editor, { text }: Command<Editor>): string =>
  typeof text === 'string' ? editor.i18n.value.t(text) : text(editor)

/** Why the command can't run now, in the reader's language; nothing when it can. */
export function whyNot<Editor extends CommandEditor>(
  editor: Editor,
  { can = [] }: Command<Editor>,
): string | undefined {
  for (const condition of can) {
    const answer = condition(editor)
    if (answer !== true) return editor.i18n.value.t(answer)
  }
  return undefined
}

/** The only way to run a command: one that can't run now does nothing. */
export function runCommand<Editor extends CommandEditor>(editor: Editor, command: Command<Editor>): unknown {
  if (whyNot(editor, command) !== undefined) return undefined
  editor.beforeCommand?.()
  return command.run?.(editor)
}
