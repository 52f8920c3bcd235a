import type { IconName } from '@/ui/base'
import type { MenuItem } from '@/ui/menu'
import {
  type Command,
  type CommandEditor,
  type CommandMenu,
  type CommandName,
  type CommandTable,
  commandText,
  runCommand,
  whyNot,
} from './command'

/** A menu entry that knows what it does. */
export interface CommandItem extends MenuItem {
  readonly run?: () => unknown
  readonly children?: readonly CommandItem[]
}

/** For the `select` event of every menu. */
export const runMenuItem = (item: MenuItem): unknown => (item.disabled ? undefined : (item as CommandItem).run?.())

function menuItem<Editor extends CommandEditor>(editor: Editor, command: Command<Editor>): CommandItem {
  const reason = whyNot(editor, command)
  return {
    ...command.entry,
    id: command.id,
    label: commandText(editor, command),
    disabled: reason !== undefined,
    ...(reason !== undefined && { reason }),
    ...(command.icon && { icon: command.icon }),
    ...(command.isOn && { checked: command.isOn(editor) }),
    ...(command.isDanger && { danger: true }),
    ...(command.children
      ? { children: menuItems(editor, command.children(editor)) }
      : { run: () => runCommand(editor, command) }),
  }
}

/** The entries of a menu. What can't run is grey, and doesn't run. */
export const menuItems = <Editor extends CommandEditor>(editor: Editor, menu: CommandMenu<Editor>): CommandItem[] =>
  menu
    .map((section) => section.filter((command) => !!command))
    .filter((section) => section.length > 0)
    .flatMap((section, line) =>
      section.map((command, index) => ({
        ...menuItem(editor, command),
        ...(line > 0 && index === 0 && { separatorBefore: true }),
      })),
    )

/** What ribbon buttons and dropdowns show of a command. */
interface CommandFace {
  readonly label: string
  /** Its tooltip: why it can't run, or what it does, or its keys. */
  readonly title?: string
  readonly icon?: IconName
  readonly disabled: boolean
}

function faceOf<Editor extends CommandEditor>(editor: Editor, command: Command<Editor>): CommandFace {
  const reason = whyNot(editor, command)
  const label = commandText(editor, command)
  const [keys] = command.keys ?? []
  const about = command.hint ? editor.i18n.value.t(command.hint) : keys && `${label} (${keys})`
  // Buttons may show their icon only.
  const title = reason === undefined ? about : `${label} – ${reason}`
  return {
    label,
    disabled: reason !== undefined,
    ...(title !== undefined && { title }),
    ...(command.icon && { icon: command.icon }),
  }
}

/**
 * The commands of an editor for its components, by name. A command that was made on the spot, for a page that was
 * clicked say, may stand wherever a name may.
 */
export function commandsFor<Editor extends CommandEditor, Id extends CommandName>(
  editor: Editor,
  table: CommandTable<Editor, Id>,
) {
  type One = Id | Command<Editor>
  const rowOf = (one: One): Command<Editor> => (typeof one === 'string' ? table[one] : one)
  return {
    /** `<UiRibbonCommandButton v-bind="button('arrange.group')" />` */
    button(one: One) {
      const command = rowOf(one)
      return {
        ...faceOf(editor, command),
        ...(command.isOn && { active: command.isOn(editor), presentation: 'check' as const }),
        onActivate: () => void runCommand(editor, command),
      }
    },
    /** `<UiIconButton v-bind="iconButton('arrange.group')" />` */
    iconButton(one: One) {
      const command = rowOf(one)
      return {
        ...faceOf(editor, command),
        ...(command.isOn && { active: command.isOn(editor) }),
        onClick: () => void runCommand(editor, command),
      }
    },
    /** `<UiDropdown presentation="ribbon" v-bind="dropdown('arrange.menu')" />`, for a command with children. */
    dropdown(one: One) {
      const command = rowOf(one)
      const items = menuItems(editor, command.children?.(editor) ?? [])
      return { ...faceOf(editor, command), items, onSelect: (item: MenuItem) => void runMenuItem(item) }
    },
    menu: (menu: readonly (readonly (One | false | undefined)[])[]): CommandItem[] =>
      menuItems(
        editor,
        menu.map((section) => section.map((one) => one && rowOf(one))),
      ),
    run: (one: One): unknown => runCommand(editor, rowOf(one)),
    whyNot: (one: One): string | undefined => whyNot(editor, rowOf(one)),
  }
}
