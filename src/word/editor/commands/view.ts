/*
 * Defines the commands that change what is seen around and on the pages, and the two helpers that
 * describe a panel command. State is read from the editor's refs inside isOn and run, never when
 * the tables are built. Most toggles come from aid, which is given a way to find the ref and a way
 * to set it: some write the ref directly, others go through a setter of the editor. The layouts,
 * the reading mode and the zoom call the editor's methods instead.
 */
import type { IconName, TextIn, TextKey } from '@/ui/base'
import type { Ref } from 'vue'
import type { DocxEditorController } from '../editor-context'
import type { DockPanelId } from '../shell/dock-panels'
import type { DocxView } from '../stage/view-modes'
import { hasPanel, isLoaded, type WordCommand, type WordCondition, wordCommands, type WordFacts } from './conditions'

/** Opens a panel beside the pages. */
export const panel = (id: DockPanelId, text: TextKey, icon: IconName): WordFacts => ({
  text,
  icon,
  can: [hasPanel(id)],
  // Opens the panel whose presence hasPanel checks, as both are given the same id.
  run: ({ openDock }) => openDock(id),
})
/** A button of the ribbon that opens a panel beside the pages, and closes it again. */
export const panelSwitch = (id: DockPanelId, text: TextKey, icon: IconName): WordCommand => ({
  ...panel(id, text, icon),
  id: `view.${id}`,
  // Both parts are needed: activeDockTab says which panel is chosen, not whether the dock is open.
  // With the dock closed, no switch is on.
  isOn: ({ inspectorOpen, activeDockTab }) => inspectorOpen.value && activeDockTab.value === id,
  // Stands after the spread and so replaces the run of panel, which only opens. The condition of
  // panel is kept. The id is written here because the result is a whole command and not an entry
  // that gets its id from a table.
  run: ({ toggleDock }) => toggleDock(id),
})

const view = (to: DocxView, text: TextIn<'docx.view'>, icon: IconName): WordFacts => ({
  text: `docx.view.${text}`,
  icon,
  // While the reading mode is on, neither layout shows as on, whatever localView holds.
  isOn: ({ localView, readingMode }) => localView.value === to && !readingMode.value,
  run: ({ setLayout }) => setLayout(to),
})

/** What the pages show beside the text. */
const aid = (
  text: TextIn<'docx.view'>,
  icon: IconName,
  switchOf: (editor: DocxEditorController) => Readonly<Ref<boolean>>,
  set: (editor: DocxEditorController, isShown: boolean) => void,
): WordFacts => ({
  text: `docx.view.${text}`,
  icon,
  // switchOf returns the ref and not its value, so the value is read afresh on every call.
  isOn: (editor) => switchOf(editor).value,
  // The setter is told the state to reach, not to toggle. With the ruler shown, set receives
  // false. Navigation needs this, because it opens and closes through different methods.
  run: (editor) => set(editor, !switchOf(editor).value),
})
const hasBookmarks: WordCondition = ({ navigationBookmarks }) =>
  navigationBookmarks.value.length > 0 || 'docx.cannot.noBookmarks'
/**
 * Frames and lock marks both belong to content controls, so without any there is nothing for them
 * to show.
 */
const hasControls: WordCondition = ({ snapshot }) =>
  snapshot.value.document.contentControls.length > 0 || 'docx.cannot.noControls'

/**
 * The first table is built without options, the second is marked as unlisted. Bookmarks, control
 * frames and lock marks add a condition about the document to what aid gives them.
 */
export const viewCommands = {
  ...wordCommands({
    'view.comments': panel('comments', 'docx.commands.comments', 'comments'),
    'view.contentControls': {
      ...panel('content-controls', 'docx.commands.contentControls', 'content-control'),
      keywords: 'cc, content control, tag',
    },
    'view.outline': {
      text: 'docx.commands.outline',
      keywords: 'navigation, headings',
      icon: 'table-of-contents',
      can: [({ leftPanelAvailable }) => leftPanelAvailable.value || 'docx.cannot.panel'],
      run: ({ openOutline }) => openOutline(),
    },
    'view.shortcuts': {
      text: 'docx.commands.shortcuts',
      keywords: 'keys, help',
      icon: 'keyboard',
      run: ({ shortcutHelpOpen }) => void (shortcutHelpOpen.value = true),
    },
    'view.compare': {
      text: 'docx.commands.compare',
      keywords: 'side by side, difference',
      icon: 'layout-comparison',
      // Without an argument the editor settles what to compare with; review.compareWithOpened
      // names it.
      run: ({ openSideBySide }) => openSideBySide(),
    },
    'view.fitWidth': {
      text: 'docx.view.fitWidth',
      fullText: 'docx.commands.fitWidth',
      icon: 'match-width',
      run: ({ fitWidth }) => fitWidth(),
    },
    'view.wholePage': {
      text: 'docx.view.wholePage',
      fullText: 'docx.commands.wholePage',
      icon: 'layout',
      run: ({ wholePage }) => wholePage(),
    },
  }),
  ...wordCommands(
    {
      'view.pages': view('print', 'printLayout', 'page-setup'),
      'view.web': view('web', 'webLayout', 'web-layout'),
      'view.reading': {
        text: 'docx.view.reading',
        icon: 'reading-view',
        isOn: ({ readingMode }) => readingMode.value,
        run: ({ toggleReadingMode }) => toggleReadingMode(),
      },
      'view.actualSize': {
        text: 'docx.view.actualSize',
        icon: 'zoom-in',
        // The zoom is a factor, so 1 is the actual size.
        run: ({ setManualZoom }) => setManualZoom(1),
      },
      'view.severalPages': {
        text: 'docx.view.multiplePages',
        icon: 'text-columns',
        can: [isLoaded, ({ localView }) => localView.value === 'print' || 'docx.cannot.notPages'],
        isOn: ({ localPageLayout }) => localPageLayout.value === 'multiple',
        // Layout and zoom change together. From 'multiple' it goes to 'single' and resets the
        // zoom; from any other layout it goes to 'multiple' and then calls severalPages.
        run(editor) {
          // Decided once, before setPageLayout can change the ref. Reading it again for the zoom
          // step could give the opposite answer.
          const isWanted = editor.localPageLayout.value !== 'multiple'
          editor.setPageLayout(isWanted ? 'multiple' : 'single')
          if (isWanted) editor.severalPages()
          else editor.resetZoom()
        },
      },
      'view.ruler': aid(
        'ruler',
        'ruler',
        ({ localShowRuler }) => localShowRuler,
        ({ localShowRuler }, isShown) => (localShowRuler.value = isShown),
      ),
      'view.navigation': {
        ...aid(
          'navigation',
          'table-of-contents',
          ({ navigationOpen }) => navigationOpen,
          ({ openOutline, setLeftPanelOpen }, isShown) => (isShown ? openOutline() : setLeftPanelOpen(false)),
        ),
      },
      'view.bookmarks': {
        ...aid(
          'bookmarks',
          'bookmark',
          ({ localShowBookmarks }) => localShowBookmarks,
          ({ setShowBookmarks }, isShown) => setShowBookmarks(isShown),
        ),
        can: [hasBookmarks],
      },
      'view.controlFrames': {
        ...aid(
          'contentControls',
          'content-control-marks',
          ({ localShowContentControlAppearance }) => localShowContentControlAppearance,
          ({ setShowContentControlAppearance }, isShown) => setShowContentControlAppearance(isShown),
        ),
        can: [hasControls],
      },
      'view.lockMarks': {
        ...aid(
          'lockMarks',
          'lock',
          ({ localShowLockMarks }) => localShowLockMarks,
          ({ setShowLockMarks }, isShown) => setShowLockMarks(isShown),
        ),
        can: [hasControls],
      },
      'view.styleGuides': aid(
        'styleGuides',
        'font',
        ({ styles }) => styles.state.showStyleGuides,
        ({ styles }, isShown) => (styles.state.showStyleGuides.value = isShown),
      ),
    },
    { isUnlisted: true },
  ),
}
