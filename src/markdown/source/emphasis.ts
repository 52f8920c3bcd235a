/*
 * Adds a rule to the Markdown parser that runs before its usual one for emphasis and takes only
 * what that one would miss in East Asian text.
 */
import type { markdown } from '@codemirror/lang-markdown'

type MarkdownExtension = NonNullable<NonNullable<Parameters<typeof markdown>[0]>['extensions']>

const PUNCTUATION = /[\p{P}\p{S}]/u
const LETTER = /[\p{L}\p{N}]/u
const EAST_ASIAN = /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Hangul}\u3000-\u303f\uff00-\uffef]/u
/**
 * One or two asterisks around words on one line, closed by as many; no blanks at the inner edges,
 * and no asterisk, backtick or backslash within.
 */
const MARKED = /^(\*\*?)(?=[^\s*])([^*`\\\n]*[^\s*`\\])\1(?!\*)/u

/** Shows `**「重点」**です` as bold as it will be: the usual rule looks for spaces, which such text doesn't have. */
export const emphasisWithoutSpaces: MarkdownExtension = {
  parseInline: [
    {
      name: 'EmphasisWithoutSpaces',
      before: 'Emphasis',
      parse(context, next, start) {
        const text = next === 42 ? context.slice(start, context.end) : ''
        const [all = '', mark = '', words = ''] = MARKED.exec(text) ?? []
        // In `**「重点」**です` the match has 8 characters, so `after` is `で`.
        const [before, after] = [context.slice(Math.max(context.offset, start - 1), start), text.charAt(all.length)]
        const [first, last] = [words.charAt(0), words.slice(-1)]
        // Here `」` is punctuation with a letter behind it, so the second half holds.
        const isKept =
          (PUNCTUATION.test(first) && LETTER.test(before)) || (PUNCTUATION.test(last) && LETTER.test(after))
        // -1 leaves the place to the other rules.
        if (!isKept || before === '*' || !EAST_ASIAN.test(before + first + last + after)) return -1
        const end = start + all.length
        return context.addElement(
          context.elt(mark.length === 2 ? 'StrongEmphasis' : 'Emphasis', start, end, [
            context.elt('EmphasisMark', start, start + mark.length),
            ...context.parser.parseInline(words, start + mark.length),
            context.elt('EmphasisMark', end - mark.length, end),
          ]),
        )
      },
    },
  ],
}
