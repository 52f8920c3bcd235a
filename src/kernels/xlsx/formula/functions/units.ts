/*
 * Converts a number from one named unit to another. Temperatures are tried first and go through
 * kelvin, because their scales differ in zero point as well as in size. Other names are looked up
 * as they stand and then as prefix plus unit, which gives a kind and a size relative to the base
 * unit of that kind. Two units convert only within the same kind, by the ratio of their sizes;
 * otherwise NOT_AVAILABLE is thrown. Names are case-sensitive throughout.
 */
import { NOT_AVAILABLE } from '../value'

/** Units by what they measure, in terms of the first one of each line. */
const UNITS: Readonly<Record<string, Readonly<Record<string, number>>>> = {
  mass: {
    g: 1,
    sg: 14593.9029372064,
    lbm: 453.59237,
    u: 1.660538782e-24,
    ozm: 28.349523125,
    grain: 0.06479891,
    cwt: 45359.237,
    shweight: 45359.237,
    uk_cwt: 50802.34544,
    lcwt: 50802.34544,
    hweight: 50802.34544,
    stone: 6350.29318,
    ton: 907184.74,
    uk_ton: 1016046.9088,
    LTON: 1016046.9088,
    brton: 1016046.9088,
  },
  distance: {
    m: 1,
    mi: 1609.344,
    Nmi: 1852,
    in: 0.0254,
    ft: 0.3048,
    yd: 0.9144,
    ang: 1e-10,
    ell: 1.143,
    ly: 9.46073047258e15,
    parsec: 3.08567758128155e16,
    pc: 3.08567758128155e16,
    Picapt: 0.0254 / 72,
    Pica: 0.0254 / 72,
    pica: 0.0254 / 6,
    survey_mi: 1609.34721869444,
  },
  time: { sec: 1, s: 1, yr: 31557600, day: 86400, d: 86400, hr: 3600, mn: 60, min: 60 },
  pressure: { Pa: 1, p: 1, atm: 101325, at: 101325, mmHg: 133.322, psi: 6894.75729316836, Torr: 133.322368421053 },
  force: { N: 1, dyn: 1e-5, dy: 1e-5, lbf: 4.4482216152605, pond: 0.00980665 },
  energy: {
    J: 1,
    e: 1e-7,
    c: 4.184,
    cal: 4.1868,
    eV: 1.602176487e-19,
    ev: 1.602176487e-19,
    HPh: 2684519.53769617,
    hh: 2684519.53769617,
    Wh: 3600,
    wh: 3600,
    flb: 1.3558179483314,
    BTU: 1055.05585262,
    btu: 1055.05585262,
  },
  power: { W: 1, w: 1, HP: 745.69987158227, h: 745.69987158227, PS: 735.49875 },
  magnetism: { T: 1, ga: 1e-4 },
  volume: {
    l: 1,
    L: 1,
    lt: 1,
    tsp: 0.00492892159375,
    tspm: 0.005,
    tbs: 0.01478676478125,
    oz: 0.0295735295625,
    cup: 0.2365882365,
    pt: 0.473176473,
    us_pt: 0.473176473,
    uk_pt: 0.56826125,
    qt: 0.946352946,
    uk_qt: 1.1365225,
    gal: 3.785411784,
    uk_gal: 4.54609,
    ang3: 1e-27,
    'ang^3': 1e-27,
    barrel: 158.987294928,
    bushel: 35.23907016688,
    ft3: 28.316846592,
    'ft^3': 28.316846592,
    in3: 0.016387064,
    'in^3': 0.016387064,
    ly3: 8.46786664623715e50,
    'ly^3': 8.46786664623715e50,
    m3: 1000,
    'm^3': 1000,
    mi3: 4.16818182544058e12,
    'mi^3': 4.16818182544058e12,
    yd3: 764.554857984,
    'yd^3': 764.554857984,
    Nmi3: 6.352182208e12,
    'Nmi^3': 6.352182208e12,
    Picapt3: (0.0254 / 72) ** 3 * 1000,
    'Picapt^3': (0.0254 / 72) ** 3 * 1000,
    Pica3: (0.0254 / 72) ** 3 * 1000,
    'Pica^3': (0.0254 / 72) ** 3 * 1000,
    GRT: 2831.6846592,
    regton: 2831.6846592,
    MTON: 1132.67386368,
  },
  area: {
    m2: 1,
    'm^2': 1,
    uk_acre: 4046.8564224,
    us_acre: 4046.87260987425,
    ang2: 1e-20,
    'ang^2': 1e-20,
    ar: 100,
    ft2: 0.09290304,
    'ft^2': 0.09290304,
    ha: 10000,
    in2: 0.00064516,
    'in^2': 0.00064516,
    ly2: 8.95054210748189e31,
    'ly^2': 8.95054210748189e31,
    Morgen: 2500,
    mi2: 2589988.110336,
    'mi^2': 2589988.110336,
    Nmi2: 3429904,
    'Nmi^2': 3429904,
    Picapt2: (0.0254 / 72) ** 2,
    'Picapt^2': (0.0254 / 72) ** 2,
    Pica2: (0.0254 / 72) ** 2,
    'Pica^2': (0.0254 / 72) ** 2,
    yd2: 0.83612736,
    'yd^2': 0.83612736,
  },
  information: { bit: 1, byte: 8 },
  speed: {
    'm/s': 1,
    'm/sec': 1,
    'm/h': 1 / 3600,
    'm/hr': 1 / 3600,
    mph: 0.44704,
    kn: 1852 / 3600,
    admkn: 0.514773333333333,
  },
}

/** Units that take prefixes such as "k". Squares and cubes take them squared and cubed. */
const METRIC = new Set(
  'g u m ang ly parsec pc sec s Pa p atm at mmHg N dyn dy pond J e c cal eV ev Wh wh W w T ga l L lt uk_pt m3 m^3 ang3 ang^3 m2 m^2 ang2 ang^2 ar bit byte m/s m/sec m/h m/hr mph'.split(
    ' ',
  ),
)
/**
 * Case decides here: "m" is a thousandth and "M" a million. Both "da" and "e" mean ten. Keys have
 * one or two characters, which is what the splitting in `findUnit` and the pattern in
 * `temperature` rely on.
 */
const PREFIXES: Readonly<Record<string, number>> = {
  Y: 1e24,
  Z: 1e21,
  E: 1e18,
  P: 1e15,
  T: 1e12,
  G: 1e9,
  M: 1e6,
  k: 1e3,
  h: 100,
  da: 10,
  e: 10,
  d: 0.1,
  c: 0.01,
  m: 1e-3,
  u: 1e-6,
  n: 1e-9,
  p: 1e-12,
  f: 1e-15,
  a: 1e-18,
  z: 1e-21,
  y: 1e-24,
}
/**
 * Powers of 1024, used for units of information only.
 */
const BINARY: Readonly<Record<string, number>> = {
  Yi: 2 ** 80,
  Zi: 2 ** 70,
  Ei: 2 ** 60,
  Pi: 2 ** 50,
  Ti: 2 ** 40,
  Gi: 2 ** 30,
  Mi: 2 ** 20,
  ki: 2 ** 10,
}

/** Degrees Kelvin of a temperature, and back. */
const TEMPERATURES: Readonly<
  Record<string, readonly [toKelvin: (t: number) => number, fromKelvin: (t: number) => number]>
> = {
  C: [(t) => t + 273.15, (t) => t - 273.15],
  cel: [(t) => t + 273.15, (t) => t - 273.15],
  F: [(t) => ((t - 32) * 5) / 9 + 273.15, (t) => ((t - 273.15) * 9) / 5 + 32],
  fah: [(t) => ((t - 32) * 5) / 9 + 273.15, (t) => ((t - 273.15) * 9) / 5 + 32],
  K: [(t) => t, (t) => t],
  kel: [(t) => t, (t) => t],
  Rank: [(t) => (t * 5) / 9, (t) => (t * 9) / 5],
  Reau: [(t) => t * 1.25 + 273.15, (t) => (t - 273.15) * 0.8],
}

/** The absolute scale takes prefixes too. */
function temperature(name: string): (typeof TEMPERATURES)[string] | undefined {
  // Inherited property names such as "constructor" must not pass for a scale, hence
  // `Object.hasOwn`.
  if (Object.hasOwn(TEMPERATURES, name)) return TEMPERATURES[name]
  // Only kelvin takes a prefix. Without a match the empty list leaves `unit` undefined, and so
  // `factor` too.
  const [, prefix = '', unit] = /^(.{1,2}?)(K|kel)$/.exec(name) ?? []
  const factor = unit && Object.hasOwn(PREFIXES, prefix) ? PREFIXES[prefix]! : undefined
  // With "kK" the factor is 1000: 5 becomes 5000 kelvin, and 5000 kelvin becomes 5 again.
  return factor === undefined ? undefined : [(t) => t * factor, (t) => t / factor]
}

function findUnit(name: string): { readonly kind: string; readonly size: number } | undefined {
  // The first kind that has the name wins, so a unit's name may stand under one kind only.
  const known = (unit: string) => Object.entries(UNITS).find(([, units]) => Object.hasOwn(units, unit))
  const plainUnit = known(name)
  // Whole names go before prefixes: "pc" is the parsec here, not "p" put before the energy unit
  // "c".
  if (plainUnit) return { kind: plainUnit[0], size: plainUnit[1][name]! }
  // Both splits may be needed: "dam" is "da" and "m", while "dang" fails as "da" and "ng" and is
  // then found as "d" and "ang".
  for (const length of [2, 1]) {
    const [prefix, unit] = [name.slice(0, length), name.slice(length)]
    const found = known(unit)
    // A known unit that takes no prefix is refused here, so "kft" finds nothing.
    if (!found || !METRIC.has(unit)) continue
    const isInformation = found[0] === 'information'
    // "kibyte" takes 1024 from the binary table; "kbyte" isn't in there and falls back to 1000.
    const factor = (isInformation ? BINARY[prefix] : undefined) ?? PREFIXES[prefix]
    if (factor === undefined) continue
    const power = unit.endsWith('2') ? 2 : unit.endsWith('3') ? 3 : 1
    // For "km2" this is 1 * 1000 ** 2, a million square metres; for "cm3" it is 1000 * 0.01 ** 3,
    // a thousandth of a litre.
    return { kind: found[0], size: found[1][unit]! * factor ** power }
  }
  return undefined
}

export function convertUnits(value: number, from: string, to: string): number {
  const [warm, cold] = [temperature(from), temperature(to)]
  // Equal names skip the way through kelvin, which could change the last digits. Otherwise 0 "C"
  // becomes 273.15 and then 32 "F".
  if (warm && cold) return from === to ? value : cold[1](warm[0](value))
  const [one, other] = [findUnit(from), findUnit(to)]
  // A temperature paired with another unit also ends here, since `findUnit` knows no temperatures.
  // The error is thrown, not returned, so callers have to expect that.
  if (!one || !other || one.kind !== other.kind) throw NOT_AVAILABLE
  // Rounding to 15 significant digits removes the noise of binary fractions: 1 "mi" in "ft" is
  // 1609.344 / 0.3048, which gives 5280.
  return Number(((value * one.size) / other.size).toPrecision(15))
}
