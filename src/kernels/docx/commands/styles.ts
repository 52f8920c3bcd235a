/*
 * Carries out two commands on the document's styles: one adds or replaces a style, the other
 * removes one and passes its users on to its base. Before a style is stored, helpers compare it
 * with the record it replaces, so that a value just changed isn't contradicted by an older
 * companion. Each helper returns the same object when it has nothing to adjust. Both commands
 * switch tracking off for the edit.
 */
import { KernelFailure } from '@/kernels/frame'
import { paragraphsOf, stableStringify, walkInlineNodes, type WordStyle } from '@/word/model'
import type { CommandFamily } from './family'
import { MEASURES } from './paragraphs'

const COMPLEX = [
  ['fontSizePt', '__complexFontSizePt'],
  ['bold', '__complexBold'],
  ['italic', '__complexItalic'],
] as const

/** A new size, weight or slope holds for text in both directions, unless the change says otherwise. */
function withOneLook({ textFormat: before }: WordStyle, style: WordStyle): WordStyle {
  const { textFormat: after } = style
  const leftOver = COMPLEX.flatMap(([plain, complex]) => {
    // Only a complex value that the change left as it was is cleared. If `bold` goes from false to
    // true while `__complexBold` stays false, the latter becomes undefined; had the change set it
    // too, it would stay.
    const isKept = after?.[complex] !== undefined && after[complex] === before?.[complex]
    return isKept && after[plain] !== before?.[plain] ? [[complex, undefined]] : []
  })
  return leftOver.length > 0 ? { ...style, textFormat: { ...after, ...Object.fromEntries(leftOver) } } : style
}

/** Indents and spaces in points that change no longer yield to those in other measures. */
function withOwnMeasures({ paragraphFormat: before = {} }: WordStyle, style: WordStyle): WordStyle {
  const { paragraphFormat: after = {} } = style
  // A measure in points that didn't change ends nothing. For one that did, the entries of its
  // counterparts are written over the format, but only where a counterpart is set and the same as
  // before.
  const ended = MEASURES.flatMap(([points, others]) =>
    after[points] === before[points]
      ? []
      : Object.entries(others).filter(([other]) => after[other] && after[other] === before[other]),
  )
  return ended.length > 0 ? { ...style, paragraphFormat: { ...after, ...Object.fromEntries(ended) } } : style
}

/** What changes belongs to the style from then on, not to the document's defaults, which give way in tables. */
function withOwnValues(before: WordStyle, style: WordStyle): WordStyle {
  // A key stays listed only if its value is equal in both the paragraph and the text format.
  // Values are compared by content, so an equal copy doesn't count as a change.
  const keys = style.__docxTableDefaultKeys?.filter((key) =>
    (['paragraphFormat', 'textFormat'] as const).every(
      (part) => stableStringify(before[part]?.[key]) === stableStringify(style[part]?.[key]),
    ),
  )
  return keys?.length === style.__docxTableDefaultKeys?.length ? style : { ...style, __docxTableDefaultKeys: keys }
}

/** Of a multiple and an exact line height, which exclude each other, the multiple holds, as on the screen. */
function withOneLineHeight(style: WordStyle): WordStyle {
  const { __docxStyleLineHeightRule: rule, ...paragraphFormat } = style.paragraphFormat ?? {}
  // The rule is dropped only when a numeric multiple is present; alone, it stays.
  return rule && typeof paragraphFormat.lineSpacing === 'number' ? { ...style, paragraphFormat } : style
}

export const styleCommands = {
  'style.set'(edit, { style: given }) {
    edit.isTracked = false
    const style = withOneLineHeight(given)
    const styles = edit.get('styles')
    const index = styles.findIndex((one) => one.id === style.id)
    const before = styles[index]
    // The order matters: `withOwnValues` comes last, so it also sees values that the two inner
    // helpers cleared and takes them off the list of default keys. A new style has nothing to be
    // compared with and skips all three.
    const next = before ? withOwnValues(before, withOwnMeasures(before, withOneLook(before, style))) : style
    edit.set('styles', index < 0 ? [...styles, next] : styles.with(index, next))
    edit.affected.add(`style:${style.id}`)
  },

  'style.delete'(edit, { styleId }) {
    edit.isTracked = false
    const styles = edit.get('styles')
    const style = styles.find((one) => one.id === styleId)
    if (!style) throw new KernelFailure('NotFound', `Style ${styleId} not found.`)
    if (style.builtIn) throw new KernelFailure('PermissionDenied', 'Built-in styles cannot be deleted.')
    // May be undefined; users of the style then end up with no style reference instead of another
    // one.
    const base = style.basedOn
    edit.set(
      'styles',
      styles
        .filter((one) => one.id !== styleId)
        .map((one) => {
          const { basedOn, nextStyleId, linkedStyleId, ...rest } = one
          if (basedOn !== styleId && nextStyleId !== styleId && linkedStyleId !== styleId) return one
          // Styles built on the deleted one move up a step: with C based on B and B on A, deleting
          // B bases C on A. References as next or linked style are dropped, not redirected.
          const next = basedOn === styleId ? base : basedOn
          return {
            ...rest,
            ...(next !== undefined && { basedOn: next }),
            ...(nextStyleId !== undefined && nextStyleId !== styleId && { nextStyleId }),
            ...(linkedStyleId !== undefined && linkedStyleId !== styleId && { linkedStyleId }),
          }
        }),
    )
    edit.affected.add(`style:${styleId}`)
    for (const paragraph of paragraphsOf(edit.document)) {
      if (paragraph.styleId !== styleId) continue
      const { styleId: _, ...rest } = paragraph
      edit.replace(base === undefined ? rest : { ...rest, styleId: base })
    }
    // The text runs searched below refer to a style by `characterStyleId`, so other types are done
    // here.
    if (style.type !== 'character') return
    // Paragraphs are gathered first and changed after the walk, so the blocks aren't edited while
    // being walked. The set makes sure a paragraph with several matching runs is changed once.
    const users = new Set<string>()
    walkInlineNodes(edit.blocks.blocks, (node, paragraph) => {
      if (node.type === 'text' && node.format.characterStyleId === styleId) users.add(paragraph.id)
    })
    for (const id of users) {
      // The range from 0 to Infinity covers the whole paragraph, so each node is tested again and
      // those with another style are returned untouched.
      edit.changeInlines(id, 0, Infinity, (node) => {
        if (node.type !== 'text' || node.format.characterStyleId !== styleId) return node
        const { characterStyleId: _, ...format } = node.format
        return { ...node, format: base === undefined ? format : { ...format, characterStyleId: base } }
      })
    }
  },
} satisfies CommandFamily
