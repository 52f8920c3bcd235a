/*
 * Does arithmetic on complex numbers that formulas pass around as text. `read` parses a text into
 * its parts, an operation works on them, and `write` turns the result back into text; `calculate`
 * wraps that whole path, while `measure` returns a plain value instead of text. The suffix travels
 * along with the number, and operations on two numbers keep that of the first. Parts that are no
 * longer finite are caught in `write`, so the operations needn't check for overflow themselves.
 */
import { formatGeneralNumber } from '@/text/numbers'
import { DIVISION_BY_ZERO, type Evaluation, expanded, NUMBER_ERROR, type Value, VALUE_ERROR } from '../value'
import { type FunctionTable, inCell, plain } from './definition'

/** Complex numbers, which cells hold as texts such as "3+4i". */
interface Complex {
  readonly real: number
  readonly imaginary: number
  /** "i" or "j", as it was written. */
  readonly suffix: string
}

const complex = (real: number, imaginary = 0, suffix = 'i'): Complex => ({ real, imaginary, suffix })

/**
 * Both halves are optional, and the sign before the imaginary half is too, so this accepts more
 * than is valid; `read` turns down the surplus.
 */
const PATTERN = /^([+-]?(?:\d+\.?\d*|\.\d+)(?:e[+-]?\d+)?)?(?:([+-]?(?:(?:\d+\.?\d*|\.\d+)(?:e[+-]?\d+)?)?)([ij]))?$/i

function read(text: string): Complex {
  const trimmed = text.trim()
  if (trimmed === '') return complex(0)
  // Purely imaginary texts go first: PATTERN would take the 4 of "4i" for the real part and leave
  // the "i" without a coefficient.
  const pure = /^([+-]?(?:(?:\d+\.?\d*|\.\d+)(?:e[+-]?\d+)?)?)([ij])$/.exec(trimmed)
  // A coefficient without digits stands for one: "i" and "+i" are 1, "-i" is -1.
  const coefficient = (written: string) => (/\d/.test(written) ? Number(written) : written === '-' ? -1 : 1)
  if (pure) return complex(0, coefficient(pure[1]!), pure[2])
  const found = PATTERN.exec(trimmed)
  // An imaginary part after a real one needs its sign, so "1.5.5i", which PATTERN splits into 1.5
  // and .5, is an error. PATTERN ignores case for the exponent's sake, which is why capital
  // suffixes are refused here.
  if (!found || (found[3] && !/^[+-]/.test(found[2] ?? '')) || found[3] === 'I' || found[3] === 'J') throw NUMBER_ERROR
  return complex(Number(found[1] ?? 0), found[3] ? coefficient(found[2]!) : 0, found[3] ?? 'i')
}

const numberText = (value: number) => expanded(formatGeneralNumber(value, undefined, 21))

function write({ real, imaginary, suffix }: Complex): string {
  if (!Number.isFinite(real) || !Number.isFinite(imaginary)) throw NUMBER_ERROR
  if (imaginary === 0) return numberText(real)
  // A coefficient of one is left unwritten, as `read` expects: 3 and -1 become "3-i".
  const size = imaginary === 1 ? '' : imaginary === -1 ? '-' : numberText(imaginary)
  if (real === 0) return size + suffix
  // Only a positive imaginary part needs a sign added; a negative one brings its own minus.
  return numberText(real) + (imaginary > 0 ? '+' : '') + size + suffix
}

const multiply = (a: Complex, b: Complex) =>
  complex(a.real * b.real - a.imaginary * b.imaginary, a.real * b.imaginary + a.imaginary * b.real, a.suffix)

function divide(a: Complex, b: Complex): Complex {
  // The squared length of the divisor, which hides the function `size` within this one.
  // Multiplying by the conjugate of b and dividing by it gives the quotient: 3+4i by 1+2i has size
  // 5, so (3 + 8) / 5 = 2.2 and (4 - 6) / 5 = -0.4.
  const size = b.real ** 2 + b.imaginary ** 2
  if (size === 0) throw NUMBER_ERROR
  return complex(
    (a.real * b.real + a.imaginary * b.imaginary) / size,
    (a.imaginary * b.real - a.real * b.imaginary) / size,
    a.suffix,
  )
}

const size = ({ real, imaginary }: Complex) => Math.hypot(real, imaginary)
const angle = ({ real, imaginary }: Complex) => Math.atan2(imaginary, real)
const polar = (length: number, direction: number, suffix: string) =>
  complex(length * Math.cos(direction), length * Math.sin(direction), suffix)

/**
 * These four split the function of x + yi into real and imaginary parts by the addition theorems;
 * the cosine alone has a minus in its imaginary part.
 */
const sine = ({ real: x, imaginary: y, suffix }: Complex) =>
  complex(Math.sin(x) * Math.cosh(y), Math.cos(x) * Math.sinh(y), suffix)
const cosine = ({ real: x, imaginary: y, suffix }: Complex) =>
  complex(Math.cos(x) * Math.cosh(y), -Math.sin(x) * Math.sinh(y), suffix)
const hyperbolicSine = ({ real: x, imaginary: y, suffix }: Complex) =>
  complex(Math.sinh(x) * Math.cos(y), Math.cosh(x) * Math.sin(y), suffix)
const hyperbolicCosine = ({ real: x, imaginary: y, suffix }: Complex) =>
  complex(Math.cosh(x) * Math.cos(y), Math.sinh(x) * Math.sin(y), suffix)

function logarithm(value: Complex, base = Math.E): Complex {
  const length = size(value)
  if (length === 0) throw NUMBER_ERROR
  // Dividing both parts by the logarithm of the base changes the base, the angle included.
  const scale = Math.log(base)
  return complex(Math.log(length) / scale, angle(value) / scale, value.suffix)
}

const calculate = (operation: (value: Complex) => Complex) => plain('s', (text: string) => write(operation(read(text))))
const measure = (operation: (value: Complex) => Value) => plain('s', (text: string) => operation(read(text)))
/**
 * The 1 is given the value's suffix because `divide` keeps that of its first operand.
 */
const inverse = (operation: (value: Complex) => Complex) =>
  calculate((value) => divide(complex(1, 0, value.suffix), operation(value)))

function readAll(e: Evaluation, values: readonly Value[]): Complex[] {
  const all = values.flatMap((value) => e.table(value).values)
  // Empty cells and empty texts drop out before `read`, which would otherwise count them as 0.
  return all.filter((value) => value !== null && value !== '').map((value) => read(e.text(value)))
}

const joined = (combine: (a: Complex, b: Complex) => Complex) =>
  inCell('r||r', (e, ...values: Value[]) => {
    const [first, ...rest] = readAll(e, values)
    // Starting from the first number rather than from 0 keeps its suffix; with no numbers at all
    // the result is 0.
    return write(rest.reduce(combine, first ?? complex(0)))
  })

/**
 * IMARGUMENT tests for zero itself, since `Math.atan2(0, 0)` returns 0 and not an error.
 */
export const COMPLEX_NUMBERS: FunctionTable = {
  COMPLEX: plain('nn|s', (real: number, imaginary: number, suffix = 'i') =>
    suffix === 'i' || suffix === 'j' || suffix === '' ? write(complex(real, imaginary, suffix || 'i')) : VALUE_ERROR,
  ),
  IMREAL: measure(({ real }) => real),
  IMAGINARY: measure(({ imaginary }) => imaginary),
  IMABS: measure(size),
  IMARGUMENT: measure((value) => (size(value) === 0 ? DIVISION_BY_ZERO : angle(value))),
  IMCONJUGATE: calculate(({ real, imaginary, suffix }) => complex(real, -imaginary, suffix)),
  IMEXP: calculate(({ real, imaginary, suffix }) => polar(Math.exp(real), imaginary, suffix)),
  IMLN: calculate((value) => logarithm(value)),
  IMLOG10: calculate((value) => logarithm(value, 10)),
  IMLOG2: calculate((value) => logarithm(value, 2)),
  IMPOWER: plain('sn', (text: string, exponent: number) => {
    const value = read(text)
    // Zero has no direction to multiply, so its powers are settled here: 0 for a positive
    // exponent, otherwise an error.
    if (size(value) === 0) return exponent > 0 ? '0' : NUMBER_ERROR
    // The length is raised to the power and the angle multiplied by it: 1+i squared has length 2
    // and a quarter turn, about 2i.
    return write(polar(size(value) ** exponent, angle(value) * exponent, value.suffix))
  }),
  IMSQRT: calculate((value) => polar(Math.sqrt(size(value)), angle(value) / 2, value.suffix)),
  IMSUM: joined((a, b) => complex(a.real + b.real, a.imaginary + b.imaginary, a.suffix)),
  IMPRODUCT: inCell('r||r', (e, ...values: Value[]) => {
    // An empty cell is a factor of 0.
    if (values.some((value) => e.table(value).values.includes(null))) return '0'
    return write(readAll(e, values).reduce(multiply))
  }),
  IMSUB: plain('ss', (one: string, other: string) => {
    const [a, b] = [read(one), read(other)]
    return write(complex(a.real - b.real, a.imaginary - b.imaginary, a.suffix))
  }),
  IMDIV: plain('ss', (one: string, other: string) => write(divide(read(one), read(other)))),
  IMSIN: calculate(sine),
  IMCOS: calculate(cosine),
  IMTAN: calculate((value) => divide(sine(value), cosine(value))),
  IMSINH: calculate(hyperbolicSine),
  IMCOSH: calculate(hyperbolicCosine),
  IMCOT: calculate((value) => divide(cosine(value), sine(value))),
  IMCSC: inverse(sine),
  IMSEC: inverse(cosine),
  IMCSCH: inverse(hyperbolicSine),
  IMSECH: inverse(hyperbolicCosine),
}
