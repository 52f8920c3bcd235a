import { ARRAYS } from './arrays'
import { BONDS } from './bonds'
import { COMPLEX_NUMBERS } from './complex'
import { COMBINATIONS } from './combinations'
import { CONDITIONAL } from './conditional'
import { DATABASE } from './database'
import { DATES } from './dates'
import type { FunctionTable } from './definition'
import { DISTRIBUTIONS } from './distributions'
import { ENGINEERING } from './engineering'
import { FORECASTING } from './forecasting'
import { INFORMATION } from './information'
import { LOANS } from './loans'
import { LOGICAL } from './logical'
import { LOOKUP } from './lookup'
import { MATHS } from './maths'
import { MATRICES } from './matrices'
import { NUMERALS } from './numerals'
import { REGRESSION } from './regression'
import { ROUNDING } from './rounding'
import { STATISTICS } from './statistics'
import { TEXT } from './text'
import { TRIGONOMETRY } from './trigonometry'

/** All functions by name, in capitals and without the prefixes that files use. */
export const FUNCTIONS: FunctionTable = {
  ...MATHS,
  ...ROUNDING,
  ...TRIGONOMETRY,
  ...COMBINATIONS,
  ...MATRICES,
  ...NUMERALS,
  ...STATISTICS,
  ...DISTRIBUTIONS,
  ...REGRESSION,
  ...FORECASTING,
  ...LOANS,
  ...BONDS,
  ...ENGINEERING,
  ...COMPLEX_NUMBERS,
  ...DATABASE,
  ...CONDITIONAL,
  ...LOGICAL,
  ...LOOKUP,
  ...ARRAYS,
  ...TEXT,
  ...DATES,
  ...INFORMATION,
}
