/*
 * Builds three icon components from lists of SVG shapes; two of them share the same pair of
 * sheets.
 */
import { createLucideIcon } from '@lucide/vue'

/** Drawings in the icon set's manner that it lacks: on its 24-unit grid, with its line. */

const backSheet = 'M15 8V5a2 2 0 0 0-2-2H5a2 2 0 0 0-2 2v8a2 2 0 0 0 2 2h3'
/**
 * Spans 8 to 21 both ways; the open outline behind it ends on its edges, at (15, 8) and (8, 15).
 */
const frontSheet = { x: '8', y: '8', width: '13', height: '13', rx: '2', key: 'front' }

export const copyIcon = /* @__PURE__ */ createLucideIcon('copy', [
  ['path', { d: backSheet, key: 'back' }],
  ['rect', frontSheet],
])

export const duplicateIcon = /* @__PURE__ */ createLucideIcon('duplicate', [
  ['path', { d: backSheet, key: 'back' }],
  ['rect', frontSheet],
  ['path', { d: 'M14.5 11.5v6m-3-3h6', key: 'plus' }],
])

/**
 * Later shapes paint over earlier ones, so the plus, in the surface's colour, must follow the
 * filled badge.
 */
export const saveAsIcon = /* @__PURE__ */ createLucideIcon('save-as', [
  [
    'path',
    { d: 'M11 21H5a2 2 0 0 1-2-2V5a2 2 0 0 1 2-2h10.2a2 2 0 0 1 1.4.6l3.8 3.8a2 2 0 0 1 .6 1.4V11', key: 'disk' },
  ],
  ['path', { d: 'M7 3v4a1 1 0 0 0 1 1h7', key: 'slide' }],
  ['path', { d: 'M11 13H8a1 1 0 0 0-1 1v7', key: 'label' }],
  ['circle', { cx: '18', cy: '18', r: '5', fill: 'currentColor', stroke: 'none', key: 'badge' }],
  ['path', { d: 'M18 15.5v5m-2.5-2.5h5', stroke: 'var(--qrn-kit-ui-surface)', key: 'plus' }],
])
