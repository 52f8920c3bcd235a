/*
 * Sets up one Markdown parser and wraps it in a few ways to render or parse. Core rules work on
 * the finished tokens first, adding heading ids, line marks and check boxes; render rules then
 * write code, formulas, pictures and links. A full render splits off the front matter, renders the
 * body and puts the settings in front. What differs between calls, such as the line offset and the
 * ids in use, travels in the environment and not in the parser.
 */
import { mayLoadPicture } from '@/core/host'
import type { Env, MarkdownIt, RendererRule, Token } from 'markdown-it'
import { escapeHtml } from '@/ooxml'
import { isDiagramLanguage, renderFlowchartSvg } from '../flowchart/svg'
import {
  countLineBreaks,
  createMarkdownParser,
  HeadingIds,
  mathTokenType,
  plainTextOf,
  splitFrontMatter,
  type MarkdownParserOptions,
} from '../model'
import { codeSyntaxTokens } from './code-syntax'
import { renderFrontMatterHtml } from './front-matter-html'
import { renderMath } from './math'
import { addTaskLists } from './task-lists'
import { resolveHtmlReferences, type LinkResolver, type ResourceResolver } from './references'

export interface MarkdownRendererOptions extends MarkdownParserOptions {
  /** Colours in code; on unless false. */
  readonly highlight?: boolean
  /** List items that begin with "[ ]" get check boxes. */
  readonly tasks?: boolean
  /** Flowcharts are drawn. */
  readonly diagrams?: boolean
  readonly resolveLink?: LinkResolver
  readonly resolveResource?: ResourceResolver
  /** Web links open in a new browsing context. */
  readonly linkTargetBlank?: boolean
  readonly renderFrontMatter?: boolean
}

/** Blocks on these source lines, counted from 1, get a class of their own. */
export interface LineHighlight {
  readonly lines: ReadonlySet<number>
  readonly className: string
}

/** What one rendering carries along. Sections of one document share it. */
export interface RenderEnvironment extends Env {
  readonly source: string
  /**
   * The number of lines before the rendered text, 3 after a front matter of three lines. Token
   * positions count from the text alone.
   */
  readonly sourceLineOffset: number
  /**
   * Sections that share one object keep their ids distinct across calls. Without it no ids are
   * added.
   */
  readonly headingIds?: Pick<HeadingIds, 'next'>
}

export interface MarkdownRenderer {
  readonly parser: MarkdownIt
  render(source: string): string
  /** A part of a document's body, with what the rest of it defines. */
  renderPart(source: string, environment: Partial<RenderEnvironment>): string
  renderInline(source: string): string
  parseInline(source: string): Token[]
  /** The blocks after the front matter. */
  parse(source: string): Token[]
}

export function createMarkdownRenderer(
  options: MarkdownRendererOptions = {},
  highlightedLines?: LineHighlight,
): MarkdownRenderer {
  const parser = createMarkdownParser(options)
  // A pushed rule runs after the parser's own, when the text of headings has already been parsed
  // into children.
  parser.core.ruler.push('qrn_heading_ids', ({ tokens, env }) => addHeadingIds(tokens, env as RenderEnvironment))
  if (highlightedLines?.lines.size) {
    parser.core.ruler.push('qrn_source_line_highlight', ({ tokens, env }) =>
      markLines(tokens, (env as RenderEnvironment).sourceLineOffset, highlightedLines),
    )
  }
  if (options.tasks !== false) addTaskLists(parser)
  addRules(parser, options)

  // The caller's values come last and win over the defaults. Without ids from the caller each call
  // starts afresh, so equal headings in two separate calls can get the same id.
  const renderPart = (source: string, environment: Partial<RenderEnvironment>) =>
    parser.render(source, { source, sourceLineOffset: 0, headingIds: new HeadingIds(), ...environment })
  return {
    parser,
    renderPart,
    render(source) {
      const frontMatter = splitFrontMatter(source)
      if (!frontMatter) return renderPart(source, {})
      const sourceLineOffset = countLineBreaks(source, frontMatter.range.end)
      const body = renderPart(frontMatter.body, { sourceLineOffset })
      return options.renderFrontMatter === false ? body : renderFrontMatterHtml(frontMatter) + body
    },
    renderInline: (source) => parser.renderInline(source, { source }),
    // The parser wraps inline content in an outer token; callers get the children directly.
    parseInline: (source) => parser.parseInline(source, { source }).flatMap(({ children }) => children ?? []),
    parse(source) {
      // Line positions in these tokens count from the start of the body, not of the document.
      const body = splitFrontMatter(source)?.body ?? source
      return parser.parse(body, { source: body })
    },
  }
}

function addHeadingIds(tokens: readonly Token[], { headingIds }: RenderEnvironment): void {
  if (!headingIds) return
  for (const [index, token] of tokens.entries()) {
    if (token.type !== 'heading_open') continue
    const text = plainTextOf(tokens[index + 1]?.children ?? [])
    // An id written in the source goes along as the wish, and the shared object has the last word.
    // The text is in the token right after the opening one.
    token.attrSet('id', headingIds.next(text, String(token.attrGet('id') ?? '')))
  }
}

const markedBlocks = new Set([
  'heading_open',
  'paragraph_open',
  'blockquote_open',
  'list_item_open',
  'table_open',
  'fence',
  'code_block',
  'hr',
  'html_block',
])

function markLines(tokens: readonly Token[], offset: number, { lines, className }: LineHighlight): void {
  // A depth and not a flag, because lists nest: the end of an inner item still leaves the outer
  // one open.
  let openItems = 0
  for (const token of tokens) {
    if (token.type === 'list_item_open') openItems++
    if (token.type === 'list_item_close') openItems--
    const { map, type, hidden } = token
    // Paragraphs within a list item are passed over since the item itself carries the class;
    // hidden ones, as in tight lists, write no tag at all.
    if (!map || !markedBlocks.has(type) || hidden || (type === 'paragraph_open' && openItems > 0)) continue
    for (let line = map[0]; line < map[1]; line++) {
      // Positions count from 0 and exclude the end line. With "two" at 2 in the body and 3 lines
      // of front matter, the line asked for is 2 + 3 + 1 = 6.
      if (!lines.has(line + offset + 1)) continue
      token.attrJoin('class', className)
      // One hit is enough; going on would add the class again for each further line.
      break
    }
  }
}

function addRules(parser: MarkdownIt, options: MarkdownRendererOptions): void {
  const { resolveLink, resolveResource, highlight = true, diagrams = true, linkTargetBlank = true } = options
  const { rules } = parser.renderer
  const resolvers = { resolveLink, resolveResource }

  rules.fence = (tokens, index, _options, _env, self) => {
    const token = tokens[index]!
    // The info may hold more than the language, of which only the first word counts below: "js
    // title" gives "language-js".
    const info = parser.utils.unescapeAll(token.info).trim()
    // A diagram that can't be drawn gives nothing, and the fence goes on as ordinary code.
    const drawing = diagrams && isDiagramLanguage(info) ? drawDiagram(token.content) : undefined
    if (drawing) return drawing
    const language = info.split(/\s+/, 1)[0]!
    if (language) token.attrJoin('class', `language-${language}`)
    const code = highlight ? highlightCode(token.content, language) : escapeHtml(token.content)
    return `<pre><code${self.renderAttrs(token)}>${code}</code></pre>\n`
  }
  rules[mathTokenType] = (tokens, index) => renderMath(tokens[index]!.content, tokens[index]!.markup === '$$')

  const renderImage = rules.image!
  rules.image = (tokens, index, ...rest) => {
    const token = tokens[index]!
    const source = String(token.attrGet('src') ?? '')
    const context = { attribute: 'src', kind: 'image', source: 'markdown', tag: 'img' } as const
    // An address from the host is used as given. Only one the host leaves alone has to pass
    // mayLoadPicture to keep its place.
    const resolved = resolveResource?.(source, context)
    if (typeof resolved === 'string') token.attrSet('src', resolved)
    // What stands in its place says what it is.
    else if (!mayLoadPicture(source)) token.attrSet('src', '')
    return renderImage(tokens, index, ...rest)
  }
  // The parser has no rule of its own for opening links, so there is none to wrap as with
  // pictures.
  const renderLink: RendererRule = (tokens, index, settings, _env, self) => self.renderToken(tokens, index, settings)
  rules.link_open = (tokens, index, ...rest) => {
    const token = tokens[index]!
    const resolved = resolveLink?.(String(token.attrGet('href') ?? ''), { source: 'markdown', tag: 'a' })
    if (typeof resolved === 'string') token.attrSet('href', resolved)
    // Tested after the host has answered, so a relative link that it turned into a web address
    // opens in a new context too.
    if (linkTargetBlank && /^https?:\/\//i.test(String(token.attrGet('href') ?? ''))) {
      token.attrSet('target', '_blank')
      token.attrSet('rel', 'noopener noreferrer')
    }
    return renderLink(tokens, index, ...rest)
  }
  // Without a resolver the parser's own rules for raw HTML stay in place.
  if (resolveLink || resolveResource) {
    rules.html_block = rules.html_inline = (tokens, index) => resolveHtmlReferences(tokens[index]!.content, resolvers)
  }
}

/** As a picture of its own, so that nothing in it reaches the page. */
function drawDiagram(source: string): string | undefined {
  const image = renderFlowchartSvg(source)
  if (!image) return undefined
  const { svg, widthPx, heightPx, title, caption } = image
  // Encoding turns "#" and double quotes into "%23" and "%22", so the drawing can end neither the
  // address nor the attribute.
  const address = `data:image/svg+xml;charset=utf-8,${encodeURIComponent(svg)}`
  const heading = caption ? `<strong>${escapeHtml(caption)}</strong><br>` : ''
  return `<p class="qrn-kit-ui-markdown-diagram">${heading}<img src="${address}" width="${widthPx}" height="${heightPx}" alt="${escapeHtml(title)}"></p>\n`
}

/**
 * Relies on tokens in source order that don't overlap. Positions refer to the raw code, so each
 * slice is cut first and escaped afterwards; escaping the whole before would shift them.
 */
function highlightCode(code: string, language: string): string {
  let html = ''
  let done = 0
  for (const { start, end, kind } of codeSyntaxTokens(code, language)) {
    html += escapeHtml(code.slice(done, start))
    html += `<span class="qrn-kit-ui-markdown-code--${kind}">${escapeHtml(code.slice(start, end))}</span>`
    done = end
  }
  // The rest after the last token, or the whole code when there were none.
  return html + escapeHtml(code.slice(done))
}
