export {
  type CommandAvailability,
  type CommandFilter,
  type CommandRegistration,
  type EditorCommand,
  type EditorCommandContext,
  EditorCommandRegistry,
} from './command-registry'
export { default as EditorCommandPalette } from './EditorCommandPalette.vue'
