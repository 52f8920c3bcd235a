/*
 * Checks values against JSON schemas and tells the first violation as an English sentence with a
 * path. A schema is compiled once into nested functions, kept per dialect and per set of
 * definitions, and each function returns either nothing or a fault. A fault starts at the place
 * that failed and gains its path step by step on the way out. Only then does describeFault turn it
 * into words, the dialect's own or the shared ones, so conforming values cost no message building.
 * The caches go by object identity: schemas, definitions and dialects have to stay unchanged after
 * their first use.
 */
import type { JsonSchema, SchemaDefinitions, SchemaRecord } from './json-schema'

/** Why a value doesn't conform: an English sentence that begins with the path of what it speaks of. */
export interface SchemaViolation {
  /**
   * Includes the field or index that the sentence is about: 'v.start' for a missing start, 'v[2]'
   * for a third element that repeats an earlier one.
   */
  readonly path: string
  readonly message: string
  /** True when the schema itself is at fault. */
  readonly schemaError?: true
}

/** The keyword that failed; "field" stands for required and unknown fields. */
export type SchemaFaultKind =
  | 'reference'
  | 'union'
  | 'anyOf'
  | 'const'
  | 'enum'
  | 'not'
  | 'type'
  | 'minLength'
  | 'maxLength'
  | 'pattern'
  | 'integer'
  | 'exclusiveMinimum'
  | 'exclusiveMaximum'
  | 'minimum'
  | 'maximum'
  | 'minItems'
  | 'maxItems'
  | 'uniqueItems'
  | 'tuple'
  | 'minProperties'
  | 'maxProperties'
  | 'field'

/** A failure as a family's own words can describe it. */
export interface SchemaFault {
  readonly kind: SchemaFaultKind
  /** Of the value that was checked. */
  readonly path: string
  /**
   * With "field" this is the record that lacks or has too many fields, not the value of the field.
   */
  readonly value: unknown
  /**
   * Not necessarily an object from the caller's schema: members of a type list are checked against
   * copies, and an unknown tag is reported with a schema made up of an `enum` alone.
   */
  readonly schema: SchemaRecord
  /** With "anyOf": why each alternative refused the value. */
  readonly alternatives: readonly SchemaViolation[]
  /** With "field": the required fields that are missing, and those of the value that are not allowed. */
  readonly missing: readonly string[]
  readonly unknown: readonly string[]
}

/** How a command family departs from the shared rules and words. Made once, not for each call. */
export interface SchemaDialect {
  /** The family's own sentence; nothing for the shared one. */
  readonly describe?: (fault: SchemaFault) => string | undefined
  /** Keywords that this family carries without checking them. */
  readonly unchecked?: readonly SchemaFaultKind[]
  /** A required field that holds null counts as missing. */
  readonly requiresNonNull?: boolean
  /** `describe` speaks of an unknown field before it speaks of missing ones. */
  readonly tellsUnknownFirst?: boolean
}

/**
 * Both objects are keys of the compiler cache. Building new ones for each call would compile the
 * schema again each time.
 */
export interface CheckOptions {
  /** What a schema may refer to as `#/$defs/NAME`. */
  readonly defs?: SchemaDefinitions
  readonly dialect?: SchemaDialect
}

/** The first violation, depth first; nothing when the value conforms. Schemas are compiled once and must not change. */
export function findViolation(
  value: unknown,
  schema: JsonSchema,
  path: string,
  { defs = noDefinitions, dialect = sharedDialect }: CheckOptions = {},
): SchemaViolation | undefined {
  // Compiling happens here on first use, and later calls with the same three objects go straight
  // to the stored function. The fault still lacks the root path, which describeFault adds.
  const fault = compilerFor(defs, dialect).check(schema)(value)
  return fault && describeFault(fault, path, dialect)
}

/**
 * One shared object for each default, so that calls without options meet the same cached compiler.
 */
const noDefinitions: SchemaDefinitions = {}
const sharedDialect: SchemaDialect = {}
/**
 * The one form of reference that is resolved; anything else counts as an unknown definition.
 */
const definitionPrefix = '#/$defs/'

/** A failure while the stack unwinds: each level puts its own step in front of `path`. */
interface Fault {
  readonly kind: SchemaFaultKind
  readonly value: unknown
  readonly schema: SchemaRecord
  /**
   * Relative to the level reached so far and mostly empty at first. It is the one field that
   * changes, through within().
   */
  path: string
  /**
   * Their paths are relative to the value that `anyOf` was tried on, so they are described with
   * that value's path as their root.
   */
  readonly alternatives?: readonly Fault[]
  /** A repeated element and the earlier one that it equals. */
  readonly pair?: readonly [number, number]
  readonly schemaError?: true
}

/**
 * Returns undefined for a value that conforms. Each failure must be a new object, because within()
 * writes into it; a shared one would collect the paths of several calls.
 */
type Check = (value: unknown) => Fault | undefined

/**
 * Stands in where there is nothing to check, for example for the schema `true` or a schema without
 * a `type`.
 */
const accept: Check = () => undefined

/**
 * Weak on both levels, so a compiler can be collected together with the dialect or the definitions
 * it belongs to.
 */
const compilers = new WeakMap<SchemaDialect, WeakMap<SchemaDefinitions, SchemaCompiler>>()

/**
 * Dialect and definitions both shape the compiled functions, hence a compiler for each pair of
 * them.
 */
function compilerFor(defs: SchemaDefinitions, dialect: SchemaDialect): SchemaCompiler {
  let byDefinitions = compilers.get(dialect)
  if (!byDefinitions) compilers.set(dialect, (byDefinitions = new WeakMap()))
  let compiler = byDefinitions.get(defs)
  if (!compiler) byDefinitions.set(defs, (compiler = new SchemaCompiler(defs, dialect)))
  return compiler
}

/** Turns schemas into functions, so that a batch of many thousand cells costs no look-up of keywords. */
class SchemaCompiler {
  /**
   * Keyed by the schema object, so an equal copy is compiled anew.
   */
  private readonly checks = new WeakMap<SchemaRecord, Check>()
  /**
   * Kept by name and filled when a reference is first followed.
   */
  private readonly definitions = new Map<string, Check>()
  private readonly unchecked: ReadonlySet<SchemaFaultKind>

  constructor(
    readonly defs: SchemaDefinitions,
    readonly dialect: SchemaDialect,
  ) {
    // A dialect without the list yields an empty set, which means that all keywords are checked.
    this.unchecked = new Set(dialect.unchecked)
  }

  /**
   * Gives the stored function or compiles one. The entry is written only after compiling has
   * finished, so a schema object that contained itself would recurse without end; recursive shapes
   * have to go through `$ref`.
   */
  check(schema: JsonSchema): Check {
    if (!isSchemaRecord(schema)) return accept
    let check = this.checks.get(schema)
    if (!check) this.checks.set(schema, (check = this.compile(schema)))
    return check
  }

  private compile(schema: SchemaRecord): Check {
    // A `$ref` decides alone: keywords standing beside it are not read.
    return typeof schema.$ref === 'string' ? this.compileReference(schema, schema.$ref) : this.compileRules(schema)
  }

  private compileReference(schema: SchemaRecord, ref: string): Check {
    // '#/$defs/Range' gives 'Range'; a reference of any other form gives undefined and is reported
    // below.
    const name = ref.startsWith(definitionPrefix) ? ref.slice(definitionPrefix.length) : undefined
    // The own-property test keeps inherited names such as 'toString' from passing as definitions.
    if (name === undefined || !Object.hasOwn(this.defs, name)) {
      // Compiling doesn't throw. The fault appears when a value reaches this part of the schema,
      // so an unknown reference in an absent optional field goes unnoticed.
      return (value) => ({ kind: 'reference', value, schema, path: '', schemaError: true })
    }
    // Compiled at first use: definitions may refer to themselves.
    return (value) => {
      let check = this.definitions.get(name)
      if (!check) {
        const definition = this.defs[name]!
        // Goes to compileRules directly, so a definition contributes its rules, while a `$ref` of
        // its own is not followed.
        check = isSchemaRecord(definition) ? this.compileRules(definition) : accept
        // Stored before the value is checked, so the nested levels of a recursive value find the
        // function ready. For Tree, [[3]] passes through the same one three times.
        this.definitions.set(name, check)
      }
      return check(value)
    }
  }

  /**
   * Sets the precedence of keywords. A list of types comes first, then `anyOf`, and each of these
   * takes over completely; otherwise `const` and `enum` are checked before `not` or the single
   * type.
   */
  private compileRules(schema: SchemaRecord): Check {
    const { type } = schema
    if (Array.isArray(type)) return this.compileUnion(schema, type as readonly unknown[])
    if (Array.isArray(schema.anyOf)) return this.compileAnyOf(schema, schema.anyOf as readonly JsonSchema[])
    const checks: Check[] = []
    // Tests for the key, not its value, so that a `const` of null still counts as a rule.
    if (Object.hasOwn(schema, 'const')) {
      const expected = schema.const
      // Lists and records as constants match nothing, since they aren't compared by content: {}
      // fails against `const: {}`.
      const isScalar = typeof expected !== 'object' || expected === null
      checks.push((value) => (isScalar && value === expected ? undefined : { kind: 'const', value, schema, path: '' }))
    }
    if (Array.isArray(schema.enum)) {
      // Only scalars can be members, for the same reason. A set keeps the cost of long
      // enumerations flat.
      const members = new Set<unknown>(schema.enum.filter((member) => typeof member !== 'object' || member === null))
      checks.push((value) => (members.has(value) ? undefined : { kind: 'enum', value, schema, path: '' }))
    }
    // With a `not`, the keywords of the type aren't compiled. The result is inverted: a fault from
    // the inner check means that the value is fine.
    if (isSchemaRecord(schema.not)) {
      const forbidden = this.check(schema.not)
      checks.push((value) => (forbidden(value) ? undefined : { kind: 'not', value, schema, path: '' }))
    } else {
      checks.push(this.compileType(schema))
    }
    return inOrder(checks)
  }

  private compileUnion(schema: SchemaRecord, types: readonly unknown[]): Check {
    // The list must be non-empty, without repeats and made of known names. Otherwise the schema is
    // at fault, for whatever value comes.
    const isValid = types.length > 0 && new Set(types).size === types.length && types.every(isSchemaType)
    if (!isValid) return (value) => ({ kind: 'union', value, schema, path: '', schemaError: true })
    // Each type gets a copy of the schema, so the other keywords apply where they fit. With
    // ['string', 'null'] and maxLength 2, 'long' fails as a string by its length and as null by
    // its type.
    const members = (types as readonly string[]).map((type) => this.compileRules({ ...schema, type } as SchemaRecord))
    // The separate reasons are dropped: 'long' is told 'must be string or null, received string'.
    return (value) => (members.some((member) => !member(value)) ? undefined : { kind: 'type', value, schema, path: '' })
  }

  private compileAnyOf(schema: SchemaRecord, list: readonly JsonSchema[]): Check {
    // Alternatives that aren't records, such as `true`, are left out. The checks and the tag
    // indexes both count within this filtered list and must keep its order.
    const shapes = list.filter(isSchemaRecord)
    const checks = shapes.map((alternative) => this.check(alternative))
    const tags = tagsOf(shapes)
    return (value) => {
      // Stays undefined for anything but a record, which is then tried against each alternative in
      // turn.
      const given = tags && isRecord(value) ? value[tags.member] : undefined
      if (tags && typeof given === 'string') {
        const index = tags.indexes.get(given)
        // The tag settles which alternative is meant, so its fault is returned as it is. For { op:
        // 'sort' } that gives 'v.bysort is required' instead of a list of shapes.
        if (index !== undefined) return checks[index]!(value)
        // A tag that no alternative knows is reported at the tag itself. With the tags sort and
        // join, op 'x' gives: v.op must be one of "sort", "join". The schema is made up here to
        // carry that list to the message.
        return { kind: 'enum', value: given, schema: { enum: [...tags.indexes.keys()] }, path: `.${tags.member}` }
      }
      const alternatives: Fault[] = []
      for (const check of checks) {
        const fault = check(value)
        // One fitting alternative is enough, and the faults gathered before it are discarded.
        if (!fault) return undefined
        alternatives.push(fault)
      }
      // An empty list of alternatives also ends here, so it refuses every value.
      return { kind: 'anyOf', value, schema, path: '', alternatives }
    }
  }

  /**
   * Picks the check for a single type. An absent or unfamiliar type accepts everything, which is
   * why `properties` without `type: 'object'` has no effect.
   */
  private compileType(schema: SchemaRecord): Check {
    switch (schema.type) {
      case 'null':
        return (value) => (value === null ? undefined : { kind: 'type', value, schema, path: '' })
      case 'boolean':
        return (value) => (typeof value === 'boolean' ? undefined : { kind: 'type', value, schema, path: '' })
      case 'string':
        return this.compileString(schema)
      case 'number':
      case 'integer':
        return this.compileNumber(schema)
      case 'array':
        return this.compileArray(schema)
      case 'object':
        return this.compileObject(schema)
      default:
        return accept
    }
  }

  /** A rule that holds for a value of the right type; left out when the schema has no such keyword. */
  private rule<T>(kind: SchemaFaultKind, bound: unknown, schema: SchemaRecord, fails: (value: T) => boolean): Check[] {
    // An empty list spreads into nothing, so an absent or unchecked keyword costs no call per
    // value.
    if (typeof bound !== 'number' || this.unchecked.has(kind)) return []
    // The cast relies on the type check standing earlier in the same inOrder list.
    return [(value) => (fails(value as T) ? { kind, value, schema, path: '' } : undefined)]
  }

  private compileString(schema: SchemaRecord): Check {
    // The defaults satisfy the type checker and never take effect: without the keyword, rule()
    // leaves the check out. Lengths count UTF-16 units, so an emoji outside the basic plane counts
    // as two.
    const { minLength = 0, maxLength = Infinity } = schema
    return inOrder([
      (value) => (typeof value === 'string' ? undefined : { kind: 'type', value, schema, path: '' }),
      ...this.rule<string>('minLength', schema.minLength, schema, (text) => text.length < minLength),
      ...this.rule<string>('maxLength', schema.maxLength, schema, (text) => text.length > maxLength),
      ...this.compilePattern(schema),
    ])
  }

  private compilePattern(schema: SchemaRecord): Check[] {
    // Returns a list of none or one, to be spread after the length rules.
    if (typeof schema.pattern !== 'string' || this.unchecked.has('pattern')) return []
    let pattern: RegExp
    try {
      // Throws for a malformed expression such as '(', which the catch turns into a fault of the
      // schema. The expression is compiled once and shared by all later checks.
      pattern = new RegExp(schema.pattern, 'u')
    } catch {
      return [(value) => ({ kind: 'pattern', value, schema, path: '', schemaError: true })]
    }
    // Without the g flag, test() keeps no position between calls, so the shared expression is fine
    // to reuse. It isn't anchored: 'a+' accepts 'xaay'.
    return [(value) => (pattern.test(value as string) ? undefined : { kind: 'pattern', value, schema, path: '' })]
  }

  private compileNumber(schema: SchemaRecord): Check {
    const { exclusiveMinimum: above = 0, exclusiveMaximum: below = 0, minimum = 0, maximum = 0 } = schema
    // Number.isFinite refuses other types as well as NaN and the infinities, so one test covers
    // both. The integer rule has no bound of its own; the 1 merely switches it on. Exclusive
    // bounds come before inclusive ones, and the first that fails is told.
    return inOrder([
      (value) => (Number.isFinite(value) ? undefined : { kind: 'type', value, schema, path: '' }),
      ...this.rule<number>('integer', schema.type === 'integer' ? 1 : undefined, schema, (n) => !Number.isInteger(n)),
      ...this.rule<number>('exclusiveMinimum', schema.exclusiveMinimum, schema, (n) => n <= above),
      ...this.rule<number>('exclusiveMaximum', schema.exclusiveMaximum, schema, (n) => n >= below),
      ...this.rule<number>('minimum', schema.minimum, schema, (n) => n < minimum),
      ...this.rule<number>('maximum', schema.maximum, schema, (n) => n > maximum),
    ])
  }

  private compileArray(schema: SchemaRecord): Check {
    // As with strings, the defaults of the two lengths have no effect, because rule() omits a
    // check without a bound.
    const { minItems = 0, maxItems = Infinity, prefixItems, items } = schema
    const checks: Check[] = [
      (value) => (Array.isArray(value) ? undefined : { kind: 'type', value, schema, path: '' }),
      ...this.rule<unknown[]>('minItems', schema.minItems, schema, (list) => list.length < minItems),
      ...this.rule<unknown[]>('maxItems', schema.maxItems, schema, (list) => list.length > maxItems),
    ]
    // Placed after the length rules, so a list that is too long is refused before its elements are
    // compared.
    if (schema.uniqueItems === true && !this.unchecked.has('uniqueItems')) {
      checks.push((value) => {
        const pair = findRepeated(value as unknown[])
        return pair && { kind: 'uniqueItems', value, schema, path: '', pair }
      })
    }
    // Each position of a tuple needs a schema record. Otherwise the list is refused as the
    // schema's fault, though only after the rules above have passed, and its elements aren't
    // looked at.
    if (prefixItems !== undefined && !(Array.isArray(prefixItems) && prefixItems.every(isSchemaRecord))) {
      checks.push((value) => ({ kind: 'tuple', value, schema, path: '', schemaError: true }))
      return inOrder(checks)
    }
    const positions = (prefixItems ?? []).map((position) => this.check(position))
    const rest = isSchemaRecord(items) ? this.check(items) : undefined
    if (positions.length || rest) {
      checks.push((value) => {
        const list = value as unknown[]
        // With `items` every element is checked; without it only those that have a position. For
        // [1, 'x', null] and two positions the count is 2, and null stays unchecked. A list
        // shorter than the tuple passes.
        const count = rest ? list.length : Math.min(list.length, positions.length)
        for (let index = 0; index < count; index++) {
          // `rest` is present whenever the index runs past the positions, because the count would
          // have stopped there otherwise.
          const fault = (positions[index] ?? rest!)(list[index])
          if (fault) return within(`[${index}]`, fault)
        }
        return undefined
      })
    }
    return inOrder(checks)
  }

  private compileObject(schema: SchemaRecord): Check {
    const { required = [], additionalProperties, minProperties = 0, maxProperties = Infinity } = schema
    const properties: Readonly<Record<string, JsonSchema>> = schema.properties ?? {}
    // Must agree with the test in fieldFaults, which works out the names again for the message.
    const isMissing = this.dialect.requiresNonNull
      ? (value: unknown) => value === undefined || value === null
      : (value: unknown) => value === undefined
    // Prepared once in the schema's order, which decides the property whose fault is told first.
    const named = Object.entries(properties).map(([name, property]) => ({ name, check: this.check(property) }))
    const other = isSchemaRecord(additionalProperties) ? this.check(additionalProperties) : undefined
    const isClosed = additionalProperties === false
    return inOrder([
      (value) => (isRecord(value) ? undefined : { kind: 'type', value, schema, path: '' }),
      ...this.rule<object>(
        'minProperties',
        schema.minProperties,
        schema,
        (record) => Object.keys(record).length < minProperties,
      ),
      ...this.rule<object>(
        'maxProperties',
        schema.maxProperties,
        schema,
        (record) => Object.keys(record).length > maxProperties,
      ),
      (value) => {
        const record = value as Record<string, unknown>
        // Missing fields come before unknown ones, and both before the values of declared fields.
        // The fault carries no name; fieldFaults finds the names when the message is built.
        for (const name of required) {
          if (!Object.hasOwn(record, name) || isMissing(record[name])) return { kind: 'field', value, schema, path: '' }
        }
        if (isClosed || other) {
          for (const name of Object.keys(record)) {
            if (Object.hasOwn(properties, name)) continue
            // So { b: 1, a: 2, y: 'no' } is told about b, not about the wrong type of y.
            if (isClosed) return { kind: 'field', value, schema, path: '' }
            const fault = other!(record[name])
            if (fault) return within(`.${name}`, fault)
          }
        }
        for (const { name, check } of named) {
          // An optional field that holds undefined is treated as if it were absent. A required one
          // was already refused above.
          if (!Object.hasOwn(record, name) || record[name] === undefined) continue
          const fault = check(record[name])
          if (fault) return within(`.${name}`, fault)
        }
        return undefined
      },
    ])
  }
}

/** The member by whose value alternatives are told apart, and which of them each value means; nothing without one. */
function tagsOf(shapes: readonly SchemaRecord[]) {
  // A single alternative needs no tag.
  if (shapes.length < 2) return undefined
  // Tried in this order, and the first member that separates all the alternatives is used.
  for (const member of ['type', 'kind', 'op', 'unit']) {
    // Collects the tag values of each alternative, from `enum` or else from `const`. A bare `$ref`
    // shows no properties here and gives an empty list, which rules out tags for the whole
    // `anyOf`.
    const values = shapes.map(({ properties }): readonly unknown[] => {
      const tag = properties?.[member]
      return isSchemaRecord(tag) ? (tag.enum ?? (tag.const === undefined ? [] : [tag.const])) : []
    })
    const indexes = new Map(values.flatMap((tags, index) => tags.map((tag) => [tag, index])))
    // Each alternative needs a tag, and no tag may occur twice. For [['sort'], ['join']] the map
    // has 2 entries for 2 tags, which is clear; for [['a'], ['a']] it has 1 for 2, and the next
    // member is tried.
    const isClear = values.every(({ length }) => length > 0) && indexes.size === values.flat().length
    if (isClear) return { member, indexes }
  }
  return undefined
}

/**
 * Changes the fault in place. For [[3]] against Tree the path grows from '' to '[0]' and then
 * '[0][0]', and the root is put in front at the end.
 */
function within(step: string, fault: Fault): Fault {
  fault.path = step + fault.path
  return fault
}

/**
 * Stops at the first fault, which lets later checks cast the value to the type that an earlier one
 * has established.
 */
function inOrder(checks: readonly Check[]): Check {
  if (checks.length === 1) return checks[0]!
  return (value) => {
    for (const check of checks) {
      const fault = check(value)
      if (fault) return fault
    }
    return undefined
  }
}

/** Records as opposed to null, lists and scalars. */
function isRecord(value: unknown): value is Record<string, unknown> {
  // Instances of classes, such as a Date, count as records too.
  return typeof value === 'object' && value !== null && !Array.isArray(value)
}

/**
 * Separates schemas with keywords from the boolean ones.
 */
function isSchemaRecord(schema: unknown): schema is SchemaRecord {
  return isRecord(schema)
}

const schemaTypes = new Set<unknown>(['null', 'boolean', 'string', 'number', 'integer', 'array', 'object'])

function isSchemaType(type: unknown): boolean {
  return schemaTypes.has(type)
}

/** Scalars are found by their value; only lists and records are compared in pairs. */
function findRepeated(list: readonly unknown[]): [number, number] | undefined {
  const scalars = new Map<unknown, number>()
  const structures: number[] = []
  for (let index = 0; index < list.length; index++) {
    const value = list[index]
    if (typeof value === 'object' && value !== null) {
      // Compares with each earlier list or record, so the cost grows with the square of their
      // number.
      const earlier = structures.find((other) => areEqual(list[other], value))
      // The later index comes first: [1, 2, 1] gives [2, 0], told as 'v[2] duplicates v[0]'.
      if (earlier !== undefined) return [index, earlier]
      structures.push(index)
      continue
    }
    // A map takes 0 and −0 for one key.
    const key = Object.is(value, -0) ? '-0 as a number' : value
    const earlier = scalars.get(key)
    // The second test keeps the number -0 apart from a string that happens to read like its key.
    // NaN does count as a repeat of NaN.
    if (earlier !== undefined && Object.is(list[earlier], value)) return [index, earlier]
    scalars.set(key, index)
  }
  return undefined
}

function areEqual(a: unknown, b: unknown): boolean {
  // Object.is, as for scalars above: 0 and -0 differ, and NaN equals itself.
  if (Object.is(a, b)) return true
  if (Array.isArray(a)) {
    return Array.isArray(b) && a.length === b.length && a.every((entry, index) => areEqual(entry, b[index]))
  }
  if (!isRecord(a) || !isRecord(b)) return false
  // The order of keys doesn't matter: { a: 1, b: [2] } equals { b: [2], a: 1 }. Equal counts, with
  // each name of one found in the other, mean that both have the same names.
  const names = Object.keys(a)
  return (
    names.length === Object.keys(b).length &&
    names.every((name) => Object.hasOwn(b, name) && areEqual(a[name], b[name]))
  )
}

/**
 * Turns a fault into its sentence and calls itself for the alternatives of an `anyOf`, with the
 * path reached so far as their root.
 */
function describeFault(fault: Fault, root: string, dialect: SchemaDialect): SchemaViolation {
  const { kind, value, schema, schemaError, pair } = fault
  const path = root + fault.path
  // Described before anything else, because the dialect's own sentence may quote them.
  const alternatives = (fault.alternatives ?? []).map((alternative) => describeFault(alternative, path, dialect))
  const { missing, unknown } = kind === 'field' ? fieldFaults(value as object, schema, dialect) : noFieldFaults
  const own = dialect.describe?.({ kind, path, value, schema, alternatives, missing, unknown })
  // Of a value that fits one alternative but for something inside, only that is worth telling. What could also be null
  // is refused for what it isn't.
  const tried = fault.alternatives ?? []
  // A fault below the value, or one about its fields, shows that the value had the right general
  // kind for that alternative.
  const inside = tried.filter((one) => one.path !== '' || one.kind === 'field')
  // With a sentence from the dialect this stays empty, so null alternatives are set aside for the
  // shared wording only.
  const others = own === undefined ? tried.filter(({ schema: one }) => one.type !== 'null') : []
  // For 5 against string or null, nothing lies inside and one of the two remains, so the result is
  // 'v must be a string, received number'. If no alternative was null, the lengths are equal and
  // the list of shapes is told instead.
  const meant = inside.length > 0 || others.length === tried.length ? inside : others
  // A single fault from inside replaces even the dialect's own sentence for the `anyOf`. With two
  // or more it is unclear which was meant, and the general sentence stands.
  if (meant.length === 1) return describeFault(meant[0]!, path, dialect)
  const message = own ?? sharedMessage(fault, path, missing, unknown)
  // The path has to name the same field as the sentence. The shared wording starts with the
  // missing ones, so the other order applies only to a dialect's own sentence.
  const [field] = own !== undefined && dialect.tellsUnknownFirst ? [...unknown, ...missing] : [...missing, ...unknown]
  return {
    path: path + (kind === 'field' ? `.${field}` : pair ? `[${pair[0]}]` : ''),
    message,
    ...(schemaError && { schemaError }),
  }
}

const noFieldFaults = { missing: [], unknown: [] } as const

/**
 * Lists all missing and unknown names, whereas compileObject stops at the first. Both must use the
 * same rules: if this found nothing for a "field" fault, the path would end in 'undefined'.
 */
function fieldFaults(value: object, schema: SchemaRecord, { requiresNonNull }: SchemaDialect) {
  const record = value as Record<string, unknown>
  const { required = [], properties = {}, additionalProperties } = schema
  return {
    missing: required.filter(
      (name) =>
        !Object.hasOwn(record, name) || record[name] === undefined || (requiresNonNull && record[name] === null),
    ),
    unknown:
      additionalProperties === false ? Object.keys(record).filter((name) => !Object.hasOwn(properties, name)) : [],
  }
}

function sharedMessage(
  { kind, value, schema, schemaError, pair }: Fault,
  path: string,
  missing: readonly string[],
  unknown: readonly string[],
): string {
  // Reached only when the dialect has no sentence of its own. The path passed in doesn't yet
  // include the field or the index, so those cases add it themselves.
  switch (kind) {
    case 'reference':
      return `${path} references an unknown schema definition ${schema.$ref}`
    case 'union':
      return `${path} uses an invalid schema type union ${JSON.stringify(schema.type)}`
    case 'anyOf': {
      // The set merges alternatives that read alike, and shapes without a description drop out. If
      // none is left, the sentence does without a list.
      const shapes = new Set(
        (schema.anyOf as readonly JsonSchema[]).filter(isSchemaRecord).map(describeShape).filter(Boolean),
      )
      return shapes.size
        ? `${path} must be ${[...shapes].join(' or ')}, received ${kindOf(value)}`
        : `${path} does not match any allowed shape`
    }
    case 'const':
      return `${path} must equal ${JSON.stringify(schema.const)}`
    case 'enum':
      // Also serves the made-up schema of an unknown tag, which has nothing but this `enum`.
      return `${path} must be one of ${listAsJson(schema.enum!)}`
    case 'not':
      return `${path} uses a forbidden value`
    case 'type':
      // After 'must be null' the received kind is left out, as in 'v must be null' for 0.
      return `${path} must be ${describeType(schema)}${schema.type === 'null' ? '' : `, received ${kindOf(value)}`}${namedFields(schema)}`
    case 'minLength':
      return `${path} must be at least ${schema.minLength} characters`
    case 'maxLength':
      return `${path} must be at most ${schema.maxLength} characters, received ${(value as string).length}`
    case 'pattern':
      // A title, where the schema has one, replaces the raw expression: the title 'a cell name'
      // would read 'must be a cell name'.
      return schemaError
        ? `${path} uses an invalid schema pattern ${JSON.stringify(schema.pattern)}`
        : `${path} must ${schema.title ? `be ${schema.title}` : `match ${JSON.stringify(schema.pattern)}`}`
    case 'integer':
      return `${path} must be an integer, received ${String(value)}`
    case 'exclusiveMinimum':
      return `${path} must be greater than ${schema.exclusiveMinimum}, received ${String(value)}`
    case 'exclusiveMaximum':
      return `${path} must be less than ${schema.exclusiveMaximum}, received ${String(value)}`
    case 'minimum':
      return `${path} must be at least ${schema.minimum}, received ${String(value)}`
    case 'maximum':
      return `${path} must be at most ${schema.maximum}, received ${String(value)}`
    case 'minItems':
      return `${path} must have at least ${schema.minItems} items`
    case 'maxItems':
      return `${path} must have at most ${schema.maxItems} items, received ${(value as unknown[]).length}`
    case 'uniqueItems':
      return `${path}[${pair![0]}] duplicates ${path}[${pair![1]}]`
    case 'tuple':
      return `${path} uses invalid tuple item schemas`
    case 'minProperties':
      return `${path} must have at least ${schema.minProperties} properties`
    case 'maxProperties':
      return `${path} must have at most ${schema.maxProperties} properties, received ${Object.keys(value as object).length}`
    case 'field': {
      // Sorted, so the list doesn't depend on the order in which the schema declares its
      // properties.
      const allowed = Object.keys(schema.properties ?? {}).toSorted(byCodeUnits)
      // Only the first unknown field is named, in the order of the value's own keys.
      if (!missing.length) return `${path}.${unknown[0]} is not a known field. Allowed: ${allowed.join(', ')}`
      // Most likely that one is meant, misspelt.
      const stray = unknown.length ? ` (received unknown field ${unknown[0]}). Allowed: ${allowed.join(', ')}` : ''
      // For { adress: 'A1' } with `address` required this gives 'v.address is required (received
      // unknown field adress). Allowed: address'.
      return `${path}.${missing[0]} is required${stray}`
    }
  }
}

/** What to write in the place of a bare value. */
function namedFields({ type, properties = {} }: SchemaRecord): string {
  // Names appear only for the single type 'object', in the schema's order: 'a' against an object
  // with b and c ends in '. Its fields: b, c'.
  const names = type === 'object' ? Object.keys(properties) : []
  return names.length ? `. Its fields: ${names.join(', ')}` : ''
}

function byCodeUnits(a: string, b: string): number {
  // Independent of the locale, so messages are the same everywhere; capitals sort before small
  // letters.
  return a < b ? -1 : a > b ? 1 : 0
}

function listAsJson(values: readonly unknown[]): string {
  // JSON keeps the quotes around strings, so the number 2 and the text "2" stay distinguishable.
  return values.map((value) => JSON.stringify(value)).join(', ')
}

function kindOf(value: unknown): string {
  // Needed because typeof gives 'object' for null and for lists alike.
  if (value === null) return 'null'
  return Array.isArray(value) ? 'an array' : typeof value
}

function describeType({ type }: SchemaRecord): string {
  // A list of types is joined without articles: 'string or null'.
  if (Array.isArray(type)) return type.join(' or ')
  if (type === 'null') return 'null'
  // Says 'finite' because NaN and the infinities are refused as well, and they would otherwise
  // read as 'must be a number, received number'.
  if (type === 'number' || type === 'integer') return `a finite ${type}`
  return type === 'array' || type === 'object' ? `an ${type}` : `a ${type as string}`
}

function describeShape(shape: SchemaRecord): string | undefined {
  // The most specific description wins: the allowed values, then the name of a definition, then
  // the required fields, and the bare type last.
  if (Array.isArray(shape.enum)) return `one of ${listAsJson(shape.enum)}`
  if (Object.hasOwn(shape, 'const')) return JSON.stringify(shape.const)
  // '#/$defs/Range' reads as 'Range'.
  if (typeof shape.$ref === 'string') return shape.$ref.replace(definitionPrefix, '')
  if (shape.type === 'object' && Array.isArray(shape.required)) {
    // A constant `type` identifies an object better than its required fields, so it is preferred:
    // 'an object with type "a"' against 'an object with start'.
    const type = shape.properties?.type
    return isSchemaRecord(type) && Object.hasOwn(type, 'const')
      ? `an object with type ${JSON.stringify(type.const)}`
      : `an object with ${shape.required.join(', ')}`
  }
  // Without a type there is nothing to say, and the caller filters the undefined out. The article
  // is 'an' for array, integer and object.
  return shape.type === undefined
    ? undefined
    : `${/^[aio]/.test(String(shape.type)) ? 'an' : 'a'} ${String(shape.type)}`
}
