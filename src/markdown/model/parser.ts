import createMarkdownIt, { type MarkdownIt, type Ruler, type StateInline, type Token } from 'markdown-it'
import markdownItAttrs from 'markdown-it-attrs'
import { scanMath } from './math-scan'

export interface MarkdownParserOptions {
  /** Raw HTML stays HTML. */
  readonly allowHtml?: boolean
  /** A line break in a paragraph shows as one. */
  readonly breaks?: boolean
  /** Bare web addresses become links. */
  readonly linkify?: boolean
  /** Typographic replacements and smart quotes. */
  readonly typographer?: boolean
  /** Ids, classes and attributes in braces after an element. */
  readonly attrs?: boolean
  /** Emphasis next to Chinese, Japanese and Korean text, which has no spaces around words. */
  readonly cjkFriendly?: boolean
  /** Formulas between dollar signs. */
  readonly math?: boolean
}

/** Attributes that can't run or load anything. */
const allowedAttributes = [
  'id',
  'class',
  'title',
  'lang',
  'dir',
  'width',
  'height',
  'align',
  'start',
  'rowspan',
  'colspan',
]

export const mathTokenType = 'qrn_math'

/** The Markdown parser with this module's own rules. */
export function createMarkdownParser(options: MarkdownParserOptions = {}): MarkdownIt {
  const {
    allowHtml = false,
    breaks = false,
    linkify = true,
    typographer = false,
    attrs = true,
    cjkFriendly = true,
    math = true,
  } = options
  const parser = new createMarkdownIt({ html: allowHtml, breaks, linkify, typographer })
  const isAllowed = parser.validateLink
  // A drawing runs nothing where it is shown as a picture, and as a link nobody can follow it.
  parser.validateLink = (address) => isAllowed(address) || /^data:image\/svg\+xml[;,]/i.test(address)
  if (linkify) linkAddressesWithoutProtocol(parser)
  endAddressesAtMarks(parser)
  if (attrs) {
    parser.use(markdownItAttrs as never, { allowedAttributes })
    keepOtherBraces(parser)
  }
  if (math) parser.inline.ruler.before('escape', mathTokenType, readMath)
  if (cjkFriendly) readEmphasisNextToCjk(parser)
  leaveNotes(parser)
  return parser
}

/** A rule as the parser has it, so that another one can go on from it. */
function ruleOf<Args extends unknown[], Result>(ruler: Ruler<Args, Result>, name: string): (...args: Args) => Result {
  const all = ruler.getRules('')
  ruler.disable(name)
  const others = ruler.getRules('')
  ruler.enable(name)
  return all.find((rule) => !others.includes(rule))!
}

/** The text of a note, `[^1]: Text`, isn't the address of a link. */
function leaveNotes({ block }: MarkdownIt): void {
  const readReference = ruleOf(block.ruler, 'reference')
  block.ruler.at('reference', (state, line, end, silent) => {
    const start = state.bMarks[line]! + state.tShift[line]!
    return !state.src.startsWith('[^', start) && readReference(state, line, end, silent)
  })
}

const attribute = String.raw`(?:[.#][^\s{}]+|[^\s{}="']+=(?:"[^"]*"|[^\s{}"]*))`
const attributeList = new RegExp(String.raw`^\{\s*${attribute}(?:\s+${attribute})*\s*\}`)

/** What stands at the end of a text and isn't part of it, such as ` {.note}`. */
export function attributesAtEnd(text: string): string {
  const at = text.lastIndexOf('{')
  if (at < 0 || text[at - 1] === '\\') return ''
  const [list] = attributeList.exec(text.slice(at)) ?? []
  return list !== undefined && text.slice(at) === list ? /\s*$/.exec(text.slice(0, at))![0] + list : ''
}

/** How a link or a picture names an address that stands elsewhere in the source. */
export interface WrittenReference {
  /** What follows the text, such as `[manual]`; nothing or `[]` where the text is the name. */
  readonly written: string
  readonly name: string
}

/** Notes in `meta.reference` which links and pictures take their address from elsewhere. */
export function noteReferences({ inline }: MarkdownIt): void {
  for (const [name, tokenType] of [
    ['link', 'link_open'],
    ['image', 'image'],
  ] as const) {
    const read = ruleOf(inline.ruler, name)
    inline.ruler.at(name, (state, silent) => {
      const [start, count] = [state.pos, state.tokens.length]
      if (!read(state, silent)) return false
      if (silent || state.src[state.pos - 1] !== ']') return true
      const labelStart = state.src.indexOf('[', start)
      const labelEnd = state.md.helpers.parseLinkLabel(state, labelStart, name === 'link')
      const token = state.tokens.find(({ type }, index) => index >= count && type === tokenType)
      const label = state.src.slice(labelStart + 1, labelEnd)
      const written = state.src.slice(labelEnd + 1, state.pos)
      if (token) token.meta = { reference: { written, name: written.slice(1, -1) || label } }
      return true
    })
  }
}

/** Notes in `meta.attributes` what the parser is about to take off the text, for whoever writes it back. */
export function noteAttributes({ core }: MarkdownIt): void {
  core.ruler.before('curly_attributes', 'qrn_note_attributes', ({ tokens }) => {
    for (const [index, token] of tokens.entries()) {
      const children = token.type === 'inline' ? (token.children ?? []) : []
      const last = children.at(-1)
      let atEnd = last?.type === 'text' && last.content.endsWith('}') ? attributesAtEnd(token.content) : ''
      for (const [at, { type, content }] of children.entries()) {
        const owner = children[at - 1]
        const isOwner = owner && (owner.nesting === -1 || owner.type === 'image' || owner.type === 'code_inline')
        const [attributes] = (isOwner && type === 'text' && attributeList.exec(content)) || []
        if (!attributes) continue
        owner!.meta = { ...(owner!.meta as object | null), attributes }
        if (at === children.length - 1 && content === attributes) atEnd = ''
      }
      if (!atEnd) continue
      token.meta = { attributes: atEnd }
      // A cell that spans others would hide what they say.
      if (/^t[hd]_open$/.test(tokens[index - 1]!.type)) last!.content = last!.content.slice(0, -atEnd.length)
    }
  })
}

/** Stands for a brace while attributes are read; no text holds this character. */
const hiddenBrace = '\uFDD0'

/** `Dear {name}` names no attribute: without this, the words in braces would be gone. */
function keepOtherBraces({ core }: MarkdownIt): void {
  const changeTexts = (tokens: readonly Token[], change: (text: string) => string) => {
    for (const token of tokens) {
      if (token.type === 'inline' || token.type === 'text') token.content = change(token.content)
      if (token.type === 'fence') token.info = change(token.info)
      if (token.children) changeTexts(token.children, change)
    }
  }
  const hide = (text: string) =>
    text.includes('{')
      ? text.replaceAll('{', (brace, at: number) => (attributeList.test(text.slice(at)) ? brace : hiddenBrace))
      : text
  core.ruler.before('curly_attributes', 'qrn_hide_braces', ({ tokens }) => changeTexts(tokens, hide))
  core.ruler.after('curly_attributes', 'qrn_show_braces', ({ tokens }) =>
    changeTexts(tokens, (text) => text.replaceAll(hiddenBrace, '{')),
  )
}

/** The signs of marks around an address, as in `~~https://a.b~~`, are no part of it. */
function endAddressesAtMarks({ linkify }: MarkdownIt): void {
  const matchAtStart = linkify.matchAtStart.bind(linkify)
  linkify.matchAtStart = (text) => {
    const found = matchAtStart(text)
    const { length } = /[*_~]*$/.exec(found?.raw ?? '')![0]
    if (!found || !length) return found
    const [raw, url, shown] = [found.raw, found.url, found.text].map((part) => part.slice(0, -length))
    return Object.assign(found, { raw, url, text: shown, lastIndex: found.lastIndex - length })
  }
}

/** `www.example.com` is meant as a link; `README.md`, which could be an address too, is not. */
function linkAddressesWithoutProtocol(parser: MarkdownIt): void {
  let address: RegExp | undefined
  parser.linkify.add('www.', {
    validate(text, position, { re }) {
      address ??= new RegExp(`${re.get_url_host_port().source}${re.get_path().source}`, 'iy')
      address.lastIndex = position
      return address.exec(text)?.[0].length ?? 0
    },
    normalize: (match) => {
      match.url = `http://${match.url}`
    },
  })
}

function readMath(state: StateInline, silent: boolean): boolean {
  const match = scanMath(state.src, state.pos, state.posMax)
  if (!match) return false
  if (!silent) {
    const token = state.push(mathTokenType, 'math', 0)
    token.content = match.content
    token.markup = match.markup
  }
  state.pos = match.end
  return true
}

const cjkCharacter =
  /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Hangul}\p{Script=Bopomofo}\u3000-\u303F\uFF00-\uFFEF]/u

/** Lets `**「重点」**です` be bold: the rule for other scripts looks for spaces that such text doesn't have. */
function readEmphasisNextToCjk(parser: MarkdownIt): void {
  const { isMdAsciiPunct, isPunctChar, isWhiteSpace } = parser.utils
  const isPunctuation = (character: string) => isMdAsciiPunct(character.charCodeAt(0)) || isPunctChar(character)
  const isSpace = (character: string) => isWhiteSpace(character.codePointAt(0)!)

  parser.inline.State = class extends parser.inline.State {
    override scanDelims(start: number, canSplitWord: boolean) {
      const { src, posMax } = this
      let end = start
      while (end < posMax && src[end] === src[start]) end++
      const previous = characterBefore(src, start)
      const next = end < posMax ? String.fromCodePoint(src.codePointAt(end)!) : ' '
      const length = end - start
      if (isSpace(previous) || isSpace(next)) {
        return { can_open: !isSpace(next), can_close: !isSpace(previous), length }
      }
      const isCjk = cjkCharacter.test(previous) || cjkCharacter.test(next)
      return {
        can_open: isPunctuation(previous) || (canSplitWord && (isCjk || !isPunctuation(next))),
        can_close: isPunctuation(next) || (canSplitWord && (isCjk || !isPunctuation(previous))),
        length,
      }
    }
  }
}

function characterBefore(text: string, offset: number): string {
  if (offset <= 0) return ' '
  const unit = text.charCodeAt(offset - 1)
  const isLowSurrogate = unit >= 0xdc00 && unit <= 0xdfff && offset > 1
  return text.slice(offset - (isLowSurrogate ? 2 : 1), offset)
}

/** What a reader sees of inline content, without its marks. */
export function plainTextOf(tokens: readonly Token[]): string {
  let text = ''
  for (const { type, content, children } of tokens) {
    if (type === 'text' || type === 'code_inline' || type === mathTokenType) text += content
    else if (type === 'softbreak' || type === 'hardbreak' || (type === 'html_inline' && /^<br\b/i.test(content)))
      text += ' '
    else if (children) text += plainTextOf(children)
  }
  return text
}
