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
  mid: '|',
  lvert: '|',
  rvert: '|',
  lVert: '‖',
  rVert: '‖',
  bmod: '\\text{ mod }',
  textstyle: '',
  scriptstyle: '',
  limits: '',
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

/** A slash is just that sign, not a fraction; in words it stands as it is. */
const slash = /(\\(?:text\w*|mbox|operatorname)\{[^{}]*\}|\\(?:left|right|middle)\s*\/|\\\/)|\//g

/** LaTeX as people write it for the web, in the commands that the equations of documents know. */
export function plainLatex(source: string): string {
  return (
    source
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
  )
}
