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
}

const lines = new Set(['align', 'alignat', 'eqnarray', 'gather', 'gathered', 'multline', 'split'])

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
}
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

function writeFraction(_: string, left: string, right: string, line: string, __: string, top: string, below: string) {
  const hasLine = !/^0(?![.\d])/.test(line.trim())
  if (!hasLine && left === '(' && right === ')') return `\\binom{${top}}{${below}}`
  const inside = hasLine ? `\\frac{${top}}{${below}}` : `\\begin{matrix}${top}\\\\${below}\\end{matrix}`
  return left || right ? `\\left${left || '.'}${inside}\\right${right || '.'}` : inside
}

const signs = /\\(?:text\w*|mbox|operatorname)\{[^{}]*\}|\\(?:left|right|middle)\s*(?:\\?[^])|\\(?:[A-Za-z]+|[^])|[^]/gu

/** Two bars are fences around what stands between them; other programs take bars by themselves for "or". */
function pairBars(source: string): string {
  const found = source.match(signs) ?? []
  const around: number[][] = []
  let bars: number[] = []
  const end = () => {
    for (const [index, at] of bars.entries()) found[at] = bars.length % 2 ? '∣' : index % 2 ? '\\right|' : '\\left|'
    bars = []
  }
  for (const [index, sign] of found.entries()) {
    if (sign === '|') bars.push(index)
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
      // Blanks before a script say nothing.
      .replaceAll(/(?<!\\)\s+(?=[_^])/g, '')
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
      .replaceAll(/\\not\s*(?:=|\\equiv\b)/g, (sign) => (sign.endsWith('=') ? '\\neq ' : '≢'))
      .replaceAll(/\\([A-Za-z]+|[^A-Za-z])/g, (whole, name: string) => {
        if (!Object.hasOwn(commands, name)) return whole
        const plain = commands[name]!
        // A letter after the command must not become part of its new name.
        return /\\[A-Za-z]+$/.test(plain) ? `${plain} ` : plain
      })
      .replaceAll(limitWords, `$1${limits}`)
      .replaceAll(limitsOf, (_, owner = '') => owner && `${owner}\\limits`),
  )
}
