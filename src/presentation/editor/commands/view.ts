/*
 * Builds the commands that show, hide and switch parts of the editor's window: regions, dock
 * panels, drawing aids and zoom. Small factories turn a piece of the editor's state into a command
 * that reads it for its "on" mark and writes it when run. None of them sends an action to the
 * deck. At the end are a condition for decks with effects and a factory for the ribbon's panel
 * buttons.
 */
import type { IconName, TextIn } from '@/ui/base'
import type { Command } from '@/ui/commands'
import type { Ref } from 'vue'
import { dockAt, enterPanel, openPanel, switchPanel } from '@/ui/shell'
import { visibleAnimations } from '../../model'
import type { DockPanelId } from '../dock/dock-panels'
import type { PresentationEditor } from '../editor-context'
import { type DeckCondition, deckCommands, type DeckFacts, isLoaded, isWritable } from './conditions'

/**
 * The area is a selector for what to enter once the region is open, apart from the name that finds
 * its switch.
 */
const region = (name: 'rail' | 'notes', area: string, text: TextIn<'pptx.view'>, icon: IconName): DeckFacts => ({
  text: `pptx.view.${text}`,
  icon,
  isOn: ({ regions }) => regions[name].value,
  run({ regions }) {
    regions[name].value = !regions[name].value
    // Checked after the switch has turned, so hiding a region doesn't try to enter it. The result
    // isn't waited for.
    if (regions[name].value) void enterPanel(area)
  },
})
/**
 * Normal view and sorter are two values of one flag. Each command sets its own value instead of
 * toggling, so running it twice changes nothing more.
 */
const layout = (isSorting: boolean): DeckFacts => ({
  text: isSorting ? 'pptx.view.sorter' : 'pptx.view.normal',
  icon: isSorting ? 'sorter-view' : 'normal-view',
  isOn: ({ regions }) => regions.isSorting.value === isSorting,
  run: ({ regions }) => void (regions.isSorting.value = isSorting),
})
/**
 * Uses openPanel and has no "on" mark, unlike the ribbon's button at the end, which switches.
 */
const panel = (id: DockPanelId, icon: IconName): DeckFacts => ({
  text: `pptx.dock.${id}`,
  icon,
  run: ({ regions }) => openPanel(regions.dock, id),
})
/**
 * The switch is looked up through a function because the commands are built before there is an
 * editor to read it from.
 */
const aid = (
  text: TextIn<'pptx.view'>,
  icon: IconName,
  switchOf: (editor: PresentationEditor) => Ref<boolean>,
): DeckFacts => ({
  text: `pptx.view.${text}`,
  icon,
  isOn: (editor) => switchOf(editor).value,
  run: (editor) => void (switchOf(editor).value = !switchOf(editor).value),
})

/**
 * Two lists, since the options apply to a whole list: those in the second are marked as unlisted.
 */
export const viewCommands = {
  ...deckCommands(
    {
      'view.slides': region('rail', dockAt('left'), 'slides', 'pane-slide'),
      'view.notes': region('notes', '.qrn-kit-pptx-notes textarea', 'notes', 'notes'),
      'view.sorter': layout(true),
      'view.comments': panel('comments', 'comments'),
      'view.inspector': { ...panel('format', 'pane-shape'), can: [isWritable] },
      'view.objects': { ...panel('objects', 'pane-selection'), can: [isWritable] },
    },
    { can: [isLoaded] },
  ),
  ...deckCommands(
    {
      'view.normal': layout(false),
      'view.rulers': aid('rulers', 'ruler', ({ viewGuides }) => viewGuides.areRulersShown),
      'view.gridlines': aid('gridlines', 'table-grid', ({ viewGuides }) => viewGuides.isGridShown),
      'view.guides': aid('guides', 'align-center', ({ viewGuides }) => viewGuides.areGuidesShown),
      'view.snapping': aid('snapping', 'locate', ({ gestures }) => gestures.isSnapping),
      'view.snapToGrid': aid('snapToGrid', 'table-grid', ({ viewGuides }) => viewGuides.isSnappingToGrid),
      'view.fit': {
        text: 'pptx.zoom.fit',
        icon: 'zoom-selection',
        // Fitting is a state of the view that can be on, while actual size just sets the zoom to
        // 100 once.
        isOn: ({ view }) => view.isFitted.value,
        run: ({ view }) => view.fit(),
      },
      'view.actualSize': { text: () => '100%', icon: 'zoom-in', run: ({ view }) => view.setZoom(100) },
    },
    { can: [isLoaded], isUnlisted: true },
  ),
}

/**
 * One slide with a transition or a visible animation is enough. Without a document, or with no
 * such slide, the left side is undefined or false, and the reason is given instead. A transition
 * that holds just timing counts too.
 */
export const hasEffects: DeckCondition = ({ deck }) =>
  deck.document.value?.slides.some((slide) => slide.transition || visibleAnimations(slide).length > 0) ||
  'pptx.cannot.noEffects'

/** A button of the ribbon that opens a panel beside the slide, and closes it again. */
export const panelSwitch = (
  id: DockPanelId,
  icon: IconName,
  can: readonly DeckCondition[] = [isLoaded],
): Command<PresentationEditor> => ({
  id: `view.${id}`,
  text: `pptx.dock.${id}`,
  icon,
  can,
  // The dock holds one panel id at a time, so at most one of these buttons is on.
  isOn: ({ regions }) => regions.dock.value === id,
  run: ({ regions }) => switchPanel(regions.dock, id),
})
