/*
 * Weights what a person can do on a random day: an even pick from the flat list it builds lands
 * more often on the common moves.
 */
import {
  block,
  deleteChat,
  discard,
  edit,
  mark,
  react,
  read,
  reply,
  sendAgain,
  sendFile,
  takeBack,
} from './random-days-chats.ts'
import { comeByCard, dissolve, leave, letIn, mute, remove } from './random-days-groups.ts'
import { type Move, write } from './random-days-scene.ts'

const signOut: Move = ({ who }) => who.goAway('sign out')

const switchAccount: Move = ({ who }) => who.goAway('switch')

/** How often each is made, beside the others. */
const OFTEN: readonly (readonly [Move, number])[] = [
  [write, 60],
  [reply, 16],
  [edit, 18],
  [react, 16],
  [takeBack, 8],
  [discard, 8],
  [read, 20],
  [sendFile, 8],
  [mark, 8],
  [letIn, 12],
  [remove, 8],
  [leave, 10],
  [comeByCard, 16],
  [mute, 20],
  [dissolve, 1],
  [sendAgain, 12],
  [deleteChat, 5],
  [block, 10],
  [signOut, 4],
  [switchAccount, 4],
]

/**
 * A weight of 60 becomes 60 equal slots, while `dissolve` fills just one. Reordering or
 * reweighting changes what a seed picks.
 */
export const MOVES = OFTEN.flatMap(([move, times]) => Array<Move>(times).fill(move))
