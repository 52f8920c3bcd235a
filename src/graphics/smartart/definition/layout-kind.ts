export type DiagramLayoutKind =
  | 'hierarchy'
  | 'pyramid'
  | 'picture'
  | 'matrix'
  | 'segmented'
  | 'stack'
  | 'target'
  | 'venn'
  | 'relationship'
  | 'radial'
  | 'cycle'
  | 'process'
  | 'list'

/** The first that fits names the family of a layout. */
const KINDS: readonly (readonly [DiagramLayoutKind, RegExp])[] = [
  ['hierarchy', /\b(?:hierroot|hierchild)\b/],
  ['pyramid', /\bpyra\b/],
  ['picture', /picture\s*strips?/],
  ['matrix', /\bsnake\b/],
  ['segmented', /\b(?:segmented|chevron)\b/],
  ['picture', /\b(?:picture|image|photo)\b/],
  ['stack', /\b(?:stack|stacked)\b/],
  ['target', /\b(?:target|bullseye)\b/],
  ['venn', /\bvenn\b/],
  ['pyramid', /\bpyramid\b/],
  ['matrix', /\b(?:matrix|grid)\b/],
  ['relationship', /\b(?:relationship|balance|opposing)\b/],
  ['radial', /\bradial\b/],
  ['cycle', /\b(?:cycle|circular|continuous)\b/],
  ['hierarchy', /\b(?:hierarchy|organization|assistant|org chart)\b/],
  ['process', /\b(?:process|timeline|progression)\b/],
  ['list', /\b(?:list|vertical|horizontal)\b/],
  ['process', /\blin\b/],
]

/** The family of a layout by the words that describe it and the names of its algorithms. */
export function inferDrawingmlDiagramLayoutKind(words: readonly (string | undefined)[]): DiagramLayoutKind | undefined {
  const text = words.filter(Boolean).join(' ').toLowerCase()
  return text ? KINDS.find(([, pattern]) => pattern.test(text))?.[0] : undefined
}
