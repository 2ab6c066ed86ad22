/*
 * Pins the exact text that replies, invitations and contact cards are written as, and what the
 * parsers make of whole, partial and damaged text. The first table compares strings character by
 * character, so key order and left-out fields count. The second runs a text through its parser and
 * expects a value or null.
 */
import { expect, it } from 'vitest'
import {
  frameContactCard,
  frameInviteCard,
  frameReply,
  parseContactCard,
  parseInviteCard,
  parseReaction,
  parseReply,
} from './rich-text.ts'

it.each([
  [
    frameReply('是的', { id: 'd0:7', sender: 'Bob', digest: 'come?' }),
    '\0\0reply:{"t":"是的","q":{"i":"d0:7","s":"Bob","d":"come?"}}',
  ],
  [
    frameInviteCard({ gid: 'ab', ver: 2, name: 'Sea', count: 3, link: '', expiry: 0 }),
    '\0\0ginv:{"g":"ab","v":2,"n":"Sea","c":3}',
  ],
  [
    frameInviteCard({ gid: 'ab', ver: 2, name: 'Sea', count: 3, link: 'l', expiry: 9 }),
    '\0\0ginv:{"g":"ab","v":2,"n":"Sea","c":3,"l":"l","e":9}',
  ],
  [frameContactCard({ did: 'did:vq:ab', name: '' }), '\0\0dcard:{"d":"did:vq:ab"}'],
])('writes %j', (framed, text) => {
  expect(framed).toBe(text)
})

/**
 * Sender and digest fall back to empty strings: the first row gives s as the number 5 and leaves d
 * out, yet the reply is still read.
 */
const quote = { id: 'd0:7', sender: '', digest: '' }
/**
 * Both invitation rows come down to this card. The version "abc" reads as 0, the string "9" is no
 * expiry, and 1e999 parses to Infinity, which is dropped.
 */
const card = { gid: 'ab', ver: 0, name: '', count: 0 }

it.each([
  ['a reply', parseReply, '\0\0reply:{"t":"yes","q":{"i":"d0:7","s":5}}', { text: 'yes', quote }],
  ['a reply to nothing', parseReply, '\0\0reply:{"t":"yes","q":{}}', null],
  ['one NUL too few', parseReply, '\0reply:{"t":"yes","q":{"i":"d0:7"}}', null],
  ['a damaged reply', parseReply, '\0\0reply:{"t"', null],
  ['a reaction', parseReaction, '\0\0react:{"t":"d0:7","e":""}', { t: 'd0:7', e: '' }],
  ['a reaction without an emoji', parseReaction, '\0\0react:{"t":"d0:7"}', null],
  ['an invitation', parseInviteCard, '\0\0ginv:{"g":"ab","v":"abc","l":"","e":"9"}', card],
  ['one that lasts for ever', parseInviteCard, '\0\0ginv:{"g":"ab","e":1e999}', card],
  ['an invitation to nothing', parseInviteCard, '\0\0ginv:{"g":""}', null],
  ['a contact', parseContactCard, '\0\0dcard:{"d":"x","n":""}', { did: 'x' }],
  ['a contact without a DID', parseContactCard, '\0\0dcard:{"d":""}', null],
])('reads %s', (_, parse, text, value) => {
  expect(parse(text)).toEqual(value)
})
