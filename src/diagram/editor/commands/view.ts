/*
 * Builds the table of view commands, whose entries pair a text and an icon with functions that
 * receive the drawing facts. No state is kept here: `isOn` reads a ref of the view options, the
 * docks or the stage, and `run` changes it there, so a button follows changes made elsewhere too.
 * The helpers above the table make the entries that differ only in name and icon. The table merges
 * two groups, one with `isLoaded` as its condition and one marked `isUnlisted`.
 */
import type { IconName, TextIn } from '@/ui/base'
import { switchPanel } from '@/ui/shell'
import type { LeftDock, RightDock, ViewOptions } from '../editor-context'
import { drawingCommands, type DrawingFacts, isLoaded } from './conditions'

/**
 * `mode` holds a name such as 'gallery', so negating it in `option` would make no sense; leaving
 * it out stops that at compile time.
 */
type Switch = Exclude<keyof ViewOptions, 'mode'>

/** On or off, with an explanation where there is one. */
const option = (name: Switch, icon: IconName, hint?: DrawingFacts['hint']): DrawingFacts => ({
  text: `drawing.view.${name}`,
  ...(hint && { hint }),
  icon,
  isOn: ({ view }) => view[name].value,
  run: ({ view }) => void (view[name].value = !view[name].value),
})
/**
 * The dock holds a single name, so of 'shapes' and 'pages' at most one is on at a time.
 */
const leftDock = (name: LeftDock, icon: IconName): DrawingFacts => ({
  text: `drawing.dock.${name}`,
  icon,
  isOn: ({ dock }) => dock.left.value === name,
  run: ({ dock }) => switchPanel(dock.left, name, 'left'),
})
/**
 * The text follows the name unless one is given: 'format' gets drawing.dock.format, while
 * 'shape-data' passes 'data.panel' and gets drawing.data.panel.
 */
const rightDock = (name: RightDock, icon: IconName, text: TextIn<'drawing'> = `dock.${name}`): DrawingFacts => ({
  text: `drawing.${text}`,
  icon,
  isOn: ({ dock }) => dock.right.value === name,
  run: ({ dock }) => switchPanel(dock.right, name),
})

export const viewCommands = {
  ...drawingCommands(
    {
      'view.fitPage': {
        text: 'drawing.zoom.page',
        icon: 'zoom-selection',
        isOn: ({ stage }) => stage.fitting.value === 'page',
        run: ({ stage }) => stage.fitPage(),
      },
      'view.gallery': {
        text: 'drawing.view.gallery',
        icon: 'sorter-view',
        isOn: ({ view }) => view.mode.value === 'gallery',
        run: ({ view }) => void (view.mode.value = 'gallery'),
      },
    },
    { can: [isLoaded] },
  ),
  ...drawingCommands(
    {
      'view.normal': {
        text: 'drawing.view.normal',
        icon: 'normal-view',
        isOn: ({ view }) => view.mode.value === 'normal',
        run: ({ view }) => void (view.mode.value = 'normal'),
      },
      'view.fitWidth': {
        text: 'drawing.zoom.width',
        icon: 'autofit-column',
        isOn: ({ stage }) => stage.fitting.value === 'width',
        run: ({ stage }) => stage.fitWidth(),
      },
      'view.actualSize': { text: () => '100%', icon: 'zoom-in', run: ({ stage }) => stage.setZoom(1) },
      'view.rulers': option('showRulers', 'ruler'),
      'view.grid': option('showGrid', 'table-grid'),
      'view.guides': option('showGuides', 'align-center'),
      'view.connectionPoints': option('showConnectionPoints', 'locate'),
      'view.pageBreaks': option('showPageBreaks', 'page-break'),
      'view.snapAndGlue': option('snapAndGlue', 'anchor', 'drawing.view.snapAndGlueHint'),
      'view.autoConnect': option('autoConnect', 'auto-connect', 'drawing.view.autoConnectHint'),
      'view.autoSizePage': option('autoSizePage', 'exact-size', 'drawing.view.autoSizePageHint'),
      'view.shapes': leftDock('shapes', 'shape-gallery'),
      'view.pages': leftDock('pages', 'pane-slide'),
      'view.format': rightDock('format', 'panel'),
      'view.comments': rightDock('comments', 'comments'),
      'view.issues': rightDock('issues', 'check'),
      'view.versions': rightDock('versions', 'history'),
      'view.shapeData': rightDock('shape-data', 'data-edit', 'data.panel'),
    },
    { isUnlisted: true },
  ),
}
