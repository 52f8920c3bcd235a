/** Icons drawn as a few characters of text. */
export const iconTextGlyphs = {
  'change-case': 'Aa',
  'equation-professional': '∑',
  'equation-fraction': 'x⁄y',
  'equation-radical': '√x',
  'equation-script': 'eˣ',
  'equation-sum': '∑',
  'equation-integral': '∫',
  'equation-product': '∏',
  'equation-limit': 'lim',
  'equation-matrix': '[⋯]',
  'equation-cases': '{⋮',
  'equation-array': '≡',
  'equation-parentheses': '( )',
  'equation-more': 'sin',
  'equation-superscript': 'xⁿ',
  'equation-subscript': 'xₙ',
  'insert-function': 'fx',
  'math-trig': 'π',
} as const

/** Drawings of a single path on the 24-unit grid, stroked like the icon set's. */
export const iconPaths = {
  'background-reset':
    'M21 12a9 9 0 0 0-9-9 9.75 9.75 0 0 0-6.74 2.74L3 8M3 3v5h5M3 12a9 9 0 0 0 9 9 9.75 9.75 0 0 0 6.74-2.74L21 16M16 16h5v5',
  'bring-forward':
    'M12 14V4M7.67 10.77 2.58 13.1a1 1 0 0 0 0 1.8l8.6 3.92a2 2 0 0 0 1.65 0l8.58-3.9a1 1 0 0 0 0-1.84l-5.08-2.3M9 7l3-3 3 3',
  'send-backward':
    'M12 10v10M16.33 13.23l5.08-2.3a1 1 0 0 0 0-1.84l-8.58-3.9a2 2 0 0 0-1.66 0L2.6 9.08a1 1 0 0 0 0 1.83l5.07 2.32M9 17l3 3 3-3',
  'column-add': 'M5 3h5a1 1 0 0 1 1 1v16a1 1 0 0 1-1 1H5a1 1 0 0 1-1-1V4a1 1 0 0 1 1-1ZM18 8.5v7M14.5 12h7',
  'column-delete': 'M5 3h5a1 1 0 0 1 1 1v16a1 1 0 0 1-1 1H5a1 1 0 0 1-1-1V4a1 1 0 0 1 1-1ZM15.5 9.5l5 5M20.5 9.5l-5 5',
  'row-add': 'M4 4h16a1 1 0 0 1 1 1v5a1 1 0 0 1-1 1H4a1 1 0 0 1-1-1V5a1 1 0 0 1 1-1ZM12 14.5v7M8.5 18h7',
  'row-delete': 'M4 4h16a1 1 0 0 1 1 1v5a1 1 0 0 1-1 1H4a1 1 0 0 1-1-1V5a1 1 0 0 1 1-1ZM9.5 15.5l5 5M14.5 15.5l-5 5',
  'connector-curved': 'M3 19a2 2 0 1 0 4 0a2 2 0 1 0-4 0M17 5a2 2 0 1 0 4 0a2 2 0 1 0-4 0M7 19c9 0 1-14 10-14',
  'connector-elbow': 'M3 19a2 2 0 1 0 4 0a2 2 0 1 0-4 0M17 5a2 2 0 1 0 4 0a2 2 0 1 0-4 0M7 19h5V5h5',
  'content-control':
    'M16 3h3a1 1 0 0 1 1 1v16a1 1 0 0 1-1 1h-3M8 21H5a1 1 0 0 1-1-1V4a1 1 0 0 1 1-1h3M8.5 9.5h7M8.5 14.5h4.5',
  'create-subprocess': 'M4 5h16a1 1 0 0 1 1 1v12a1 1 0 0 1-1 1H4a1 1 0 0 1-1-1V6a1 1 0 0 1 1-1ZM7 5v14M17 5v14',
  'dialog-launcher': 'M5 11V5h6M9 9l10 10M19 12v7h-7',
  'distribute-columns': 'M5 3h14a2 2 0 0 1 2 2v14a2 2 0 0 1-2 2H5a2 2 0 0 1-2-2V5a2 2 0 0 1 2-2ZM9 3v18M15 3v18',
  'distribute-rows': 'M5 3h14a2 2 0 0 1 2 2v14a2 2 0 0 1-2 2H5a2 2 0 0 1-2-2V5a2 2 0 0 1 2-2ZM3 9h18M3 15h18',
  'double-underline': 'M7 3v6a5 5 0 0 0 10 0V3M5 17.5h14M5 21h14',
  subscript:
    'M4 5l8 8M12 5l-8 8M20 19h-4c0-1.5.44-2 1.5-2.5S20 15.33 20 14c0-.47-.17-.93-.48-1.29a2.11 2.11 0 0 0-2.62-.44c-.42.24-.74.62-.9 1.07',
  superscript:
    'M4 19l8-8M12 19l-8-8M20 12h-4c0-1.5.44-2 1.5-2.5S20 8.33 20 7c0-.47-.17-.93-.48-1.29a2.11 2.11 0 0 0-2.62-.44c-.42.24-.74.62-.9 1.07',
  'drawing-wrap':
    'M3 4h18M3 20h18M13.5 9.5H21M13.5 14.5H21M4 8h5a1 1 0 0 1 1 1v6a1 1 0 0 1-1 1H4a1 1 0 0 1-1-1V9a1 1 0 0 1 1-1Z',
  'wrap-inline': 'M3 4h18M3 20h18M3 15.5h3.5M17.5 15.5H21M10 8.5h4a.5.5 0 0 1 .5.5v6.5h-5V9a.5.5 0 0 1 .5-.5Z',
  'wrap-square': 'M3 4h18M3 20h18M3 9.5h3M3 14.5h3M18 9.5h3M18 14.5h3M9.5 8h5v8h-5Z',
  'wrap-top-bottom': 'M3 4h18M3 20h18M8 8h8a1 1 0 0 1 1 1v6a1 1 0 0 1-1 1H8a1 1 0 0 1-1-1V9a1 1 0 0 1 1-1Z',
  equation:
    'M3 12h3.28a1 1 0 0 1 .95.68l2.3 7.94a.5.5 0 0 0 .96-.05L13.82 4.77a1 1 0 0 1 .97-.77H21M15.5 11l4.5 6M20 11l-4.5 6',
  'exact-size': 'M5 3h14a2 2 0 0 1 2 2v14a2 2 0 0 1-2 2H5a2 2 0 0 1-2-2V5a2 2 0 0 1 2-2ZM12 7H7v5M12 17h5v-5',
  'flip-horizontal': 'M12 3v2M12 9v2M12 15v2M12 20.5v.5M8.5 6.5v11H3ZM15.5 6.5v11H21Z',
  'flip-vertical': 'M3 12h2M9 12h2M15 12h2M20.5 12h.5M6.5 8.5h11V3ZM6.5 15.5h11V21Z',
  'line-spacing': 'M12 5h9M12 12h9M12 19h9M6 4v16M3 7l3-3 3 3M3 17l3 3 3-3',
  'list-level-demote': 'M3 5h18M13 12h8M13 19h8M3 15.5h6M6.5 13l2.5 2.5L6.5 18',
  'list-level-promote': 'M3 5h18M13 12h8M13 19h8M9 15.5H3M5.5 13 3 15.5 5.5 18',
  'multilevel-list': 'M8 5h13M13 12h8M13 19h8M3 10a2 2 0 0 0 2 2h3M3 5v12a2 2 0 0 0 2 2h3',
  'page-orientation':
    'M12 8V4a1 1 0 0 0-1-1H4a1 1 0 0 0-1 1v12a1 1 0 0 0 1 1h2M10 12h10a1 1 0 0 1 1 1v7a1 1 0 0 1-1 1H10a1 1 0 0 1-1-1v-7a1 1 0 0 1 1-1Z',
  'place-against':
    'M3 3v18M8 5h12a1 1 0 0 1 1 1v3a1 1 0 0 1-1 1H8a1 1 0 0 1-1-1V6a1 1 0 0 1 1-1ZM8 14h6a1 1 0 0 1 1 1v3a1 1 0 0 1-1 1H8a1 1 0 0 1-1-1v-3a1 1 0 0 1 1-1Z',
  'position-center': 'M5 3h14a1 1 0 0 1 1 1v16a1 1 0 0 1-1 1H5a1 1 0 0 1-1-1V4a1 1 0 0 1 1-1ZM9.5 8h5v5h-5ZM8 17h8',
  'position-left':
    'M5 3h14a1 1 0 0 1 1 1v16a1 1 0 0 1-1 1H5a1 1 0 0 1-1-1V4a1 1 0 0 1 1-1ZM7.5 7h4.5v5H7.5ZM15 7.5h1.5M15 11.5h1.5M7.5 16.5h9',
  'position-right':
    'M5 3h14a1 1 0 0 1 1 1v16a1 1 0 0 1-1 1H5a1 1 0 0 1-1-1V4a1 1 0 0 1 1-1ZM12 7h4.5v5H12ZM7.5 7.5H9M7.5 11.5H9M7.5 16.5h9',
  'reset-slide':
    'M21 9V6a1 1 0 0 0-1-1H4a1 1 0 0 0-1 1v11a1 1 0 0 0 1 1h5M12.5 13v3.5H16M12.8 16.3a4.25 4.25 0 1 1 .7 3.2',
  'reuse-slides': 'M2 7v10M6 5v14M12 3h8a2 2 0 0 1 2 2v14a2 2 0 0 1-2 2h-8a2 2 0 0 1-2-2V5a2 2 0 0 1 2-2Z',
  'show-markup': 'M3 5h18M3 12h6M3 19h6M20.5 11.5a1.4 1.4 0 0 1 0 2L15 19l-3 .9.9-3 5.6-5.4a1.4 1.4 0 0 1 2 0Z',
  'slide-size':
    'M4 4h16a1 1 0 0 1 1 1v10a1 1 0 0 1-1 1H4a1 1 0 0 1-1-1V5a1 1 0 0 1 1-1ZM3 20h18M5 18l-2 2 2 2M19 18l2 2-2 2',
  'speed-fast': 'M12 14l4-4M3.34 19a10 10 0 1 1 17.32 0',
  'stack-selection':
    'M12.83 3.18a2 2 0 0 0-1.66 0L2.6 7.08a1 1 0 0 0 0 1.83l8.58 3.91a2 2 0 0 0 1.66 0l8.58-3.9a1 1 0 0 0 0-1.83zM3 13.5l8.18 3.72a2 2 0 0 0 1.65 0L21 13.5M3 17.5l8.18 3.72a2 2 0 0 0 1.65 0L21 17.5',
  'table-autofit':
    'M4 5h16a1 1 0 0 1 1 1v12a1 1 0 0 1-1 1H4a1 1 0 0 1-1-1V6a1 1 0 0 1 1-1ZM7 12h10M9.5 9.5 7 12l2.5 2.5M14.5 9.5 17 12l-2.5 2.5',
  'text-align-top': 'M4 4h16M7 9h10M7 13.5h6',
  'text-align-middle': 'M4 4h2M18 4h2M4 20h2M18 20h2M7 9.75h10M7 14.25h6',
  'text-align-bottom': 'M4 20h16M7 10.5h10M7 15h6',
  'text-columns': 'M3 5h7M3 9.7h7M3 14.3h7M3 19h7M14 5h7M14 9.7h7M14 14.3h7M14 19h7',
  'text-columns-one': 'M4 5h16M4 9.7h16M4 14.3h16M4 19h16',
  'text-margin-normal':
    'M4 3h16a1 1 0 0 1 1 1v16a1 1 0 0 1-1 1H4a1 1 0 0 1-1-1V4a1 1 0 0 1 1-1ZM7.5 8.5h9M7.5 12h9M7.5 15.5h5',
  'text-margins': 'M4 3h16a1 1 0 0 1 1 1v16a1 1 0 0 1-1 1H4a1 1 0 0 1-1-1V4a1 1 0 0 1 1-1ZM8 3v18M16 3v18',
} as const

/** Names that stand for the drawing of another name. */
export const iconAliases = {
  'shape-diamond': 'shape-decision',
} as const satisfies Record<string, string>
