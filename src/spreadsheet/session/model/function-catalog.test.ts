/*
 * Holds the catalogue's hand-written lines against the kernel's function names, and checks that
 * parsed signatures print as they were written.
 */
import { expect, test } from 'vitest'
import { functionNames } from '@/kernels/xlsx/formula'
import { functionCatalog, functionSignature } from './function-catalog'

test('the catalogue tells of exactly the functions that calculate', () => {
  // Sorted, since the catalogue goes by category; a name missing on either side fails.
  expect([...functionCatalog().keys()].toSorted()).toEqual(functionNames().toSorted())
})

test('signatures show what may be left out and what may be repeated', () => {
  const signatures = ['PI', 'SUM', 'XLOOKUP', 'LAMBDA'].map((name) => functionSignature(functionCatalog().get(name)!))
  // LAMBDA has its "…" before the last argument, so the mark must stay with the argument it
  // follows.
  expect(signatures).toEqual([
    'PI()',
    'SUM(number1, [number2], …)',
    'XLOOKUP(lookup_value, lookup_array, return_array, [if_not_found], [match_mode], [search_mode])',
    'LAMBDA([parameter], …, calculation)',
  ])
  expect(functionSignature(functionCatalog().get('SUM')!, ';')).toBe('SUM(number1; [number2]; …)')
})
