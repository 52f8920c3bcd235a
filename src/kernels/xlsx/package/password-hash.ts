/*
 * Translates password protection between XML attributes and the model, in both directions over the
 * same list of members, so that what is read can be written back under the same names.
 */
import type { PasswordHash } from '@/spreadsheet/session/model'

const MEMBERS = ['algorithmName', 'hashValue', 'saltValue', 'spinCount', 'password'] as const

/** The hash that protects a sheet or, with the prefix "workbook", the workbook's structure. */
export function readPasswordHash(attributes: Readonly<Record<string, string>>, prefix = ''): PasswordHash | undefined {
  const hash: Record<string, string | number> = {}
  for (const member of MEMBERS) {
    // With the prefix "workbook", spinCount is looked up as workbookSpinCount.
    const value = attributes[prefix ? prefix + member[0]!.toUpperCase() + member.slice(1) : member]
    if (value !== undefined) hash[member] = member === 'spinCount' ? Number(value) : value
  }
  // No attribute found means no hash at all, rather than an empty one.
  return Object.keys(hash).length ? hash : undefined
}

/**
 * Members that are undefined are left out; without a hash the result is empty.
 */
export function passwordHashAttributes(hash: PasswordHash | undefined, prefix = ''): Record<string, string> {
  const attributes: Record<string, string> = {}
  for (const member of MEMBERS) {
    const value = hash?.[member]
    if (value === undefined) continue
    attributes[prefix ? prefix + member[0]!.toUpperCase() + member.slice(1) : member] = String(value)
  }
  return attributes
}
