/*
 * Renders the workspace's own icons from a fixed table that pairs each icon name with a Lucide
 * component. The accepted names are derived from that table, so a name without a drawing does not
 * compile.
 */
import {
  ArrowDownToLine,
  Check,
  ChevronDown,
  ChevronLeft,
  Ellipsis,
  EllipsisVertical,
  File,
  Files,
  FolderOpen,
  House,
  Image,
  Info,
  Keyboard,
  ListChecks,
  Pencil,
  Plus,
  Printer,
  Redo2,
  Search,
  Settings,
  Share2,
  Sparkles,
  Star,
  TextCursorInput,
  Type,
  Undo2,
  Trash2,
  X,
} from '@lucide/vue'
import { type FunctionalComponent, h } from 'vue'

const drawings = {
  back: ChevronLeft,
  check: Check,
  close: X,
  down: ChevronDown,
  edit: Pencil,
  export: ArrowDownToLine,
  file: File,
  files: Files,
  format: Type,
  home: House,
  info: Info,
  keyboard: Keyboard,
  more: Ellipsis,
  'more-vertical': EllipsisVertical,
  open: FolderOpen,
  picture: Image,
  plus: Plus,
  print: Printer,
  redo: Redo2,
  rename: TextCursorInput,
  search: Search,
  select: ListChecks,
  settings: Settings,
  share: Share2,
  sparkles: Sparkles,
  star: Star,
  trash: Trash2,
  undo: Undo2,
}

/**
 * Adding an entry to `drawings` is enough to make its name valid here.
 */
export type AppIconName = keyof typeof drawings

/** The workspace's own icons, which are there before the editors' have loaded. Decorative: the control has the name. */
export const AppIcon: FunctionalComponent<{ name: AppIconName; size?: number }> = ({ name, size = 16 }) =>
  h(drawings[name], { size, strokeWidth: 1.5, 'aria-hidden': 'true', focusable: 'false', style: 'flex: none' })
// With its props declared, Vue passes any other attribute on to the root element instead of
// handing it over as a prop.
AppIcon.props = ['name', 'size']
