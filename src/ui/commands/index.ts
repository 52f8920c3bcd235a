export { commandTables, runCommand, whyNot } from './command'
export type { Command, CommandEditor, CommandFacts, CommandMenu, CommandTable, Condition } from './command'
export { commandKeys } from './keys'
export { useKeyList, useListedCommands } from './listing'
export { commandsFor, menuItems, runMenuItem } from './menu'
export type { CommandItem } from './menu'
export { EditorCommandRegistry } from './registry'
export type {
  CommandAvailability,
  CommandFilter,
  CommandRegistration,
  EditorCommand,
  EditorCommandContext,
} from './registry'
export { default as EditorCommandPalette } from './CommandPalette.vue'
