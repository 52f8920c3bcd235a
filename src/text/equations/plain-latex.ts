const fences: Readonly<Record<string, readonly [string, string]>> = {
  matrix: ['', ''],
  array: ['', ''],
  smallmatrix: ['', ''],
  pmatrix: ['\\left(', '\\right)'],
  bmatrix: ['\\left[', '\\right]'],
  Bmatrix: ['\\left\\{', '\\right\\}'],
  vmatrix: ['\\left|', '\\right|'],
  Vmatrix: ['\\left‖', '\\right‖'],
  cases: ['\\left\\{', '\\right.'],
  dcases: ['\\left\\{', '\\right.'],
}

const lines = new Set(['align', 'alignat', 'eqnarray', 'equation', 'gather', 'gathered', 'multline', 'split'])

/** What only changes looks, or is another word for a command that every equation editor knows. */
const commands: Record<string, string> = {
  ',': '\\ ',
  ':': '\\ ',
  ';': '\\ ',
  '!': '',
  '|': '‖',
  thinspace: '\\ ',
  quad: '\\ \\ ',
  qquad: '\\ \\ \\ \\ ',
  dfrac: '\\frac',
  tfrac: '\\frac',
  cfrac: '\\frac',
  dbinom: '\\binom',
  tbinom: '\\binom',
  dots: '\\ldots',
  dotsb: '\\cdots',
  dotsc: '\\ldots',
  dotsm: '\\cdots',
  textellipsis: '\\ldots',
  iff: '\\Leftrightarrow',
  implies: '\\Rightarrow',
  impliedby: '\\Leftarrow',
  lnot: '\\neg',
  lt: '<',
  gt: '>',
  colon: ':',
  bm: '\\boldsymbol',
  stackrel: '\\overset',
  limsup: '\\operatorname{lim sup}',
  liminf: '\\operatorname{lim inf}',
  mid: '∣',
  lvert: '|',
  rvert: '|',
  lVert: '‖',
  rVert: '‖',
  bmod: '\\text{ mod }',
  textstyle: '',
  scriptstyle: '',
  nolimits: '',
  nonumber: '',
  notag: '',
  mbox: '\\text',
  hbox: '\\text',
  mathscr: '\\mathcal',
  pmb: '\\boldsymbol',
  overrightarrow: '\\vec',
  widetilde: '\\tilde',
}
for (const name of 'mathrel mathbin mathopen mathclose mathord mathpunct mathstrut smash'.split(' '))
  commands[name] = ''
const furtherSigns =
  'Longrightarrow ⟹ Longleftarrow ⟸ Longleftrightarrow ⟺ longleftarrow ⟵ longleftrightarrow ⟷ longmapsto ⟼ ' +
  'hookrightarrow ↪ hookleftarrow ↩ rightharpoonup ⇀ rightleftharpoons ⇌ leadsto ⇝ Uparrow ⇑ Downarrow ⇓ ' +
  'updownarrow ↕ nearrow ↗ searrow ↘ swarrow ↙ nwarrow ↖ doteq ≐ triangleq ≜ coloneqq ≔ nmid ∤ sqsubseteq ⊑ ' +
  'smallsetminus ∖ complement ∁ diamond ⋄ Box □ blacksquare ■ checkmark ✓ varpi ϖ imath ı jmath ȷ wp ℘ ' +
  'lbrack [ rbrack ] S § pounds £ yen ¥ copyright © ddagger ‡'
const pairs = furtherSigns.split(' ')
for (const [index, name] of pairs.entries()) if (index % 2 === 0) commands[name] = pairs[index + 1]!
/** They may stand alone, as in "v_{\\max}". */
const functionNames =
  'sin cos tan cot sec csc arcsin arccos arctan sinh cosh tanh coth log ln lg exp max min sup inf arg det dim ker deg gcd hom Pr'
for (const name of functionNames.split(' ')) commands[name] = `\\operatorname{${name}}`
for (const size of ['big', 'Big', 'bigg', 'Bigg']) {
  for (const side of ['', 'l', 'r', 'm']) Object.assign(commands, { [size + side]: '' })
}

/** Signs and words that may have limits below and above them. Only some words have theirs there by themselves. */
const limitsOf =
  /(\\(?:operatorname|mathop)\{[^{}]*\}|\\(?:sum|(?:co)?prod|i{0,3}nt|oint|lim|big[a-z]+)(?![A-Za-z]))?\s*\\limits(?![A-Za-z])\s*/g
const limitWords = /(\\operatorname\{(?:max|min|sup|inf|lim sup|lim inf|det|gcd|Pr)\})(?=_)/g

/** A slash is just that sign, not a fraction; in words it stands as it is. */
const slash = /(\\(?:text\w*|mbox|operatorname)\{[^{}]*\}|\\(?:left|right|middle)\s*\/|\\\/)|\//g

const group = String.raw`\{((?:[^{}]|\{(?:[^{}]|\{[^{}]*\})*\})*)\}`
const generalFraction = new RegExp(
  String.raw`\\genfrac\s*${Array(6)
    .fill(group)
    .join(String.raw`\s*`)}`,
  'g',
)

const stacked = new RegExp(String.raw`\\substack\s*${group}`, 'g')
const namedArrow = new RegExp(String.raw`\\x(left|right)arrow\s*(?:\[[^\]]*\])?\s*${group}`, 'g')
/** What is written at a brace stands at its middle. */
const bracedWords = new RegExp(String.raw`(\\(under|over)brace\s*${group})\s*[_^]\s*${group}`, 'g')
const denied: Readonly<Record<string, string>> = { '=': '\\neq ', '\\equiv': '≢', '\\in': '\\notin ', '\\subset': '⊄' }

function writeFraction(_: string, left: string, right: string, line: string, __: string, top: string, below: string) {
  const hasLine = !/^0(?![.\d])/.test(line.trim())
  if (!hasLine && left === '(' && right === ')') return `\\binom{${top}}{${below}}`
  const inside = hasLine ? `\\frac{${top}}{${below}}` : `\\begin{matrix}${top}\\\\${below}\\end{matrix}`
  return left || right ? `\\left${left || '.'}${inside}\\right${right || '.'}` : inside
}

const signs = /\\(?:text\w*|mbox|operatorname)\{[^{}]*\}|\\(?:left|right|middle)\s*(?:\\?[^])|\\(?:[A-Za-z]+|[^])|[^]/gu

/** Two bars, or two double ones, are fences around what stands between them; a bar by itself is taken for "or". */
function pairBars(source: string): string {
  const found = source.match(signs) ?? []
  const around: number[][] = []
  let bars: number[] = []
  const end = () => {
    for (const bar of ['|', '‖']) {
      const own = bars.filter((at) => found[at] === bar)
      const alone = bar === '|' ? '∣' : bar
      for (const [index, at] of own.entries()) {
        found[at] = own.length % 2 ? alone : `${index % 2 ? '\\right' : '\\left'}${bar}`
      }
    }
    bars = []
  }
  for (const [index, sign] of found.entries()) {
    if (sign === '|' || sign === '‖') bars.push(index)
    else if (/^(?:[([{]|\\\{|\\left.*|\\begin)$/u.test(sign)) {
      around.push(bars)
      bars = []
    } else if (/^(?:[)\]}]|\\\}|\\right.*|\\end)$/u.test(sign)) {
      end()
      bars = around.pop() ?? []
    } else if (sign === '&' || sign === '\\\\') end()
  }
  for (const open of [bars, ...around]) {
    bars = open
    end()
  }
  return found.join('')
}

/** LaTeX as people write it for the web, in the commands that the equations of documents know. */
export function plainLatex(source: string, isDisplay: boolean): string {
  const limits = isDisplay ? '\\limits' : ''
  return pairBars(
    source
      .replaceAll(/\\(?:vphantom|label|(?:text)?color)\s*\{[^{}]*\}/g, ' ')
      .replaceAll(/\\[hm]space\*?\{[^{}]*\}/g, '\\ ')
      .replaceAll(/\{\\(rm|bf|it|cal)\b\s*([^{}]*)\}/g, '\\math$1{$2}')
      .replaceAll(stacked, '\\begin{matrix}$1\\end{matrix}')
      .replaceAll(
        bracedWords,
        (_, brace: string, side: string, __, words: string) => `\\${side}set{${words}}{${brace}}`,
      )
      .replaceAll(namedArrow, (_, way: string, name: string) => `\\overset{${name}}{${way === 'left' ? '←' : '→'}}`)
      .replaceAll(/\\operatorname\*\s*(\{[^{}]*\})/g, `\\operatorname$1${limits}`)
      .replaceAll(generalFraction, writeFraction)
      .replaceAll(slash, (sign, other?: string) => (other === undefined ? '{/}' : sign))
      // An empty group in front only keeps a number away from the dollar sign.
      .replace(/^\{\}/, '')
      // A decimal comma, behind which there is no gap.
      .replaceAll(/(?<=\d)\{,\}(?=\d)/g, '\\text{,}')
      .replaceAll(/(\\begin\{array\})\s*\{[^{}]*\}/g, '$1')
      .replaceAll(/\\(begin|end)\{([A-Za-z]+)\*?\}/g, (whole, edge: 'begin' | 'end', name: string) => {
        const fence = Object.hasOwn(fences, name) ? fences[name]! : undefined
        if (fence) return edge === 'begin' ? `${fence[0]}\\begin{matrix}` : `\\end{matrix}${fence[1]}`
        return lines.has(name) ? `\\${edge}{aligned}` : whole
      })
      .replaceAll(/\\([dtc]?frac)\s*(\d)\s*(\d)/g, '\\$1{$2}{$3}')
      .replaceAll(/\\pmod\{([^{}]*)\}/g, '\\ (\\text{mod }$1)')
      .replaceAll(/\\tag\{([^{}]*)\}/g, '\\ \\ (\\text{$1})')
      .replaceAll(/\\not\s*(=|\\equiv\b|\\in\b|\\subset\b)/g, (_, sign: string) => denied[sign]!)
      // The last line may end like the others.
      .replaceAll(/\\\\\s*(?=\\end\{)/g, '')
      .replaceAll(/\\([A-Za-z]+|[^A-Za-z])/g, (whole, name: string) => {
        if (!Object.hasOwn(commands, name)) return whole
        const plain = commands[name]!
        // A letter after the command must not become part of its new name, or of the one before.
        return !plain || /\\[A-Za-z]+$/.test(plain) ? `${plain} ` : plain
      })
      // An empty cell would be shown as a box that waits for a sign.
      .replaceAll(/(?<=\\begin\{matrix\})(?:(?!\\begin|\\end)[^])+(?=\\end)/g, (cells) =>
        cells.replaceAll(/(?<=^|&|\\\\)\s*(?=&|\\\\|$)/g, '\\text{ }'),
      )
      // Blanks before a script say nothing.
      .replaceAll(/(?<!\\)\s+(?=[_^])/g, '')
      .replaceAll(limitWords, `$1${limits}`)
      .replaceAll(limitsOf, (_, owner = '') => owner && `${owner}\\limits`),
  )
}
