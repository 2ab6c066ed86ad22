/*
 * Checks that a value of another kind reads as the zero value of the kind asked for. "1e999" stays
 * a text, but as a number it is infinite and so reads as 0.
 */
import { expect, it } from 'vitest'
import { asList, asNumber, asRecord, asText, parseJson } from './json.ts'

it.each([
  ['{"a":1}', { a: 1 }, [], '', 0],
  ['[1]', {}, [1], '', 0],
  ['"1767225600000"', {}, [], '1767225600000', 1_767_225_600_000],
  ['12', {}, [], '12', 12],
  ['"1e999"', {}, [], '1e999', 0],
  ['null', {}, [], '', 0],
  ['true', {}, [], '', 0],
  ['<html>', {}, [], '', 0],
])('reads %s by the kind that is wanted', (text, record, list, string, number) => {
  const value = parseJson(text)
  expect([asRecord(value), asList(value), asText(value), asNumber(value)]).toEqual([
    record,
    list,
    string,
    number,
  ])
})
