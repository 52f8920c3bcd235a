import type { PresenceSelection } from '@/core/collaboration'
import {
  documentDefaults,
  type DocumentEvents,
  type DocumentProps,
  panelDefaults,
  type PanelEvents,
  type PanelProps,
} from '@/ui/document'
import type { PptxDeckSelection, PptxDocument } from '../model'
import type { ClipboardAdapter, CommentHost } from '@/ui/canvas'
import type { PresentationHost } from '../player'
import type { HostMenuSource } from './commands/host-menu'
import type { DeckSource } from './deck-binding'
import type { TextMark } from './text/text-marks'

export interface HostViewEvents extends PanelEvents {
  'update:slide': [number: number]
  'update:zoom': [percent: number]
}

/** All slides or one at a time. Readers see all below one another, others in the slide sorter. */
export type SlideViewMode = 'all' | 'single'

export interface PptxEditorProps extends DocumentProps, PanelProps {
  /** A file or its address; nothing for a new presentation. */
  source?: DeckSource | null
  /** What a shared presentation holds beyond its file, for somebody who joins late. */
  collaborationState?: Uint8Array
  /** Says the same as `kernelModuleUrl`. */
  kernelUrl?: string
  /** Keeps all editors in this browser that show the same document in step. */
  sync?: boolean
  /** False shows the slides below one another, to be read. */
  editor?: boolean
  /** False leaves out room and shadows around those slides. */
  wrapper?: boolean
  /** The tab that the ribbon begins with. */
  defaultRibbonTab?: string
  /** False takes the tab "View" out of the ribbon. */
  viewMenu?: boolean
  /** The list of slides at the left. */
  leftPanel?: boolean
  /** Takes the place of `leftPanel` where it is given. */
  slidePanel?: boolean
  /** Whether people can put it away. */
  leftPanelClosable?: boolean
  /** Panels at the right: how things look, comments, animations and so on. */
  rightPanel?: boolean
  /** Stands in for `rightPanelOpen` at the start. */
  defaultDockOpen?: boolean
  /** False takes away comments and all that is done with them. */
  comments?: boolean
  /** Whether the title bar opens them. */
  titlebarComments?: boolean
  /** Offers no comments to readers of a presentation without any. */
  autoHideEmptyComments?: boolean
  /** The slide to show, from 1. */
  slide?: number
  /** Percent. */
  zoom?: number
  notes?: boolean
  /** Opens a plain text about the file, about how the slide was drawn, or about its effects. */
  metadata?: boolean
  inspect?: boolean
  effects?: boolean
  /** Keeps the view in the page's address: slide, zoom, panels and their sizes. */
  syncUrl?: boolean
  slideViewMode?: SlideViewMode
  /** Pieces of text to mark. */
  textMarks?: readonly TextMark[]
  /** Another presentation to be shown beside this one, such as the original of a translation. */
  comparisonSource?: DeckSource | null
  comparisonFileName?: string
  /** Whether that one has its list of slides. */
  comparisonLeftPanel?: boolean
  comparisonLeftPanelOpen?: boolean
  /** Keeps both at the same slide. */
  compareSyncSlide?: boolean
  /** Marks in the presentation beside. */
  translationSourceMarks?: readonly TextMark[]
  /** Turns the phone's screen for a slide show, and back. */
  requestLandscape?: (on: boolean) => Promise<void>
  /** Hears of comments that are written here, and knows whom they can mention. */
  commentHost?: CommentHost<'pptx'>
  /** Where pictures are chosen instead of among files; nothing when nobody chose one. */
  imagePicker?: () => Promise<Blob | null | undefined>
  clipboardAdapters?: readonly ClipboardAdapter[]
  /** Entries that the host adds to the menu of the slide. */
  contextMenuItems?: HostMenuSource
  /** Where the audience's window of a slide show comes from. */
  presentationHost?: PresentationHost
}

/** For `withDefaults`. */
export const deckDefaults = {
  ...documentDefaults,
  ...panelDefaults,
  source: null,
  fileName: 'presentation.pptx',
  editor: true,
  wrapper: true,
  viewMenu: true,
  leftPanel: true,
  slidePanel: undefined,
  leftPanelClosable: true,
  rightPanel: true,
  defaultDockOpen: undefined,
  titlebarComments: true,
  comparisonLeftPanelOpen: undefined,
  notes: true,
  slideViewMode: undefined,
  compareSyncSlide: true,
} as const

export interface PptxEditorEvents extends DocumentEvents, HostViewEvents {
  loaded: [deck: PptxDocument]
  change: [deck: PptxDocument]
  selectionChange: [selection: PptxDeckSelection]
  comparisonLoaded: [deck: PptxDocument]
  comparisonError: [error: Error]
  /** Where others in a shared presentation should see this person. */
  collaborationSelectionChange: [place: PresenceSelection | undefined]
}
