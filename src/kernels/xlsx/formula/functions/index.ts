import { ARRAYS } from './arrays'
import { CONDITIONAL } from './conditional'
import { DATES } from './dates'
import type { FunctionTable } from './definition'
import { INFORMATION } from './information'
import { LOGICAL } from './logical'
import { LOOKUP } from './lookup'
import { MATHS } from './maths'
import { STATISTICS } from './statistics'
import { TEXT } from './text'

/** All functions by name, in capitals and without the prefixes that files use. */
export const FUNCTIONS: FunctionTable = {
  ...MATHS,
  ...STATISTICS,
  ...CONDITIONAL,
  ...LOGICAL,
  ...LOOKUP,
  ...ARRAYS,
  ...TEXT,
  ...DATES,
  ...INFORMATION,
}
