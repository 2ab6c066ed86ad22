import { expect } from 'vitest'
import { eventually } from './chats.ts'
import {
  enter,
  enterBy,
  groupsOf,
  type Kind,
  type Member,
  managementOf,
  memberOf,
} from './groups.ts'
import { EVERYBODY } from './random-days-membership.ts'
import { type Move, type Scene, write } from './random-days-scene.ts'

/** For those who own a group, whichever chat they are in. */
async function asOwner(
  { desk }: Scene,
  change: (owner: Member, kind: Kind) => Promise<void>,
): Promise<void> {
  for (const { kind, groupId } of desk.core().messages.snapshot()) {
    if (!groupId || !kind || kind === 'direct') continue
    const owner = memberOf(desk, groupId)
    if (owner.membership()?.role === 'owner') await change(owner, kind)
  }
}

export const letIn: Move = (scene) =>
  asOwner(scene, async (owner, kind) => {
    const { model, who, peer } = scene
    const newcomer = peer.desk()
    if (!newcomer || model.isIn(owner.groupId, peer.did)) return
    console.info(`${who.name} lets ${peer.name} into the ${kind}`)
    await model.move(owner.groupId, peer.did, true, () =>
      kind === 'group' ? managementOf(owner, kind).add(peer.did) : enter(owner, newcomer, kind),
    )
  })

export const remove: Move = (scene) =>
  asOwner(scene, async (owner, kind) => {
    const { model, who, peer } = scene
    const member = peer.desk()
    if (!member || !model.isIn(owner.groupId, peer.did)) return
    console.info(`${who.name} removes ${peer.name} from the ${kind}`)
    const change = () => managementOf(owner, kind).remove(memberOf(member, owner.groupId))
    await model.move(owner.groupId, peer.did, false, change, who)
  })

/** Without somebody, all but the owner. The others learn of it, as whoever has the group on the screen does. */
async function silence({ model, who, all }: Scene, owner: Member, did?: string): Promise<void> {
  const { groupId } = owner
  const change = () => managementOf(owner, 'group').mute(true, did)
  await model.mute(who, groupId, did ?? EVERYBODY, true, change)
  const desks = all.flatMap(({ desk }) => desk() ?? [])
  await Promise.all(desks.map((desk) => memberOf(desk, groupId).refresh()))
}

/** Whoever may speak again does so at once, before the others know that they may. */
async function hear(scene: Scene, owner: Member, did?: string): Promise<void> {
  const { model, who, peer, chance } = scene
  const { groupId } = owner
  const change = () => managementOf(owner, 'group').mute(false, did)
  await model.mute(who, groupId, did ?? EVERYBODY, false, change)
  const desk = peer.desk()
  if (!desk) return
  const { refresh, conversation, permission, status } = memberOf(desk, groupId)
  await refresh()
  const chat = conversation()
  if (!chat || !permission().allowed) return
  await write({ ...scene, who: peer, desk, chat })
  if (chance.upTo(2) === 0) return
  // Once it has left, it counts, whatever the owner does next.
  await eventually(() => expect(status()).not.toBe('sending'))
  await silence(scene, owner, did)
}

export const mute: Move = (scene) =>
  asOwner(scene, async (owner, kind) => {
    const { model, who, peer, chance } = scene
    const { groupId } = owner
    if (kind === 'privacy' || !model.isIn(groupId, peer.did)) return
    const did = chance.pick([peer.did, peer.did, undefined])
    const isMuted = model.isMuted(groupId, did ?? EVERYBODY)
    console.info(`${who.name} ${isMuted ? 'hears' : 'mutes'} ${did ? peer.name : EVERYBODY}`)
    await (isMuted ? hear : silence)(scene, owner, did)
  })

export const leave: Move = async ({ model, who, desk, chat: { groupId, kind } }) => {
  if (!groupId || !kind || kind === 'direct') return
  const member = memberOf(desk, groupId)
  if (member.membership()?.role !== 'member') return
  console.info(`${who.name} leaves the ${kind}`)
  await model.move(groupId, who.did, false, managementOf(member, kind).leave, who)
}

export const dissolve: Move = (scene) =>
  asOwner(scene, async (owner, kind) => {
    const { model, who, all } = scene
    console.info(`${who.name} dissolves the ${kind}`)
    const end = managementOf(owner, kind).dissolve()
    const dids = new Set(all.map(({ did }) => did))
    await Promise.all([...dids].map((did) => model.move(owner.groupId, did, false, () => end)))
  })

/** The owner need not know, or be there. */
export const comeByCard: Move = async ({ model, who, desk, cards, chance }) => {
  const card = chance.pick(cards.filter(({ groupId }) => !model.isIn(groupId, who.did)))
  if (!card) return
  const { groupId, ver, link } = card
  const { prepareGroupInviteCard } = groupsOf(desk).joinWith(() => {})
  const what = await prepareGroupInviteCard({ gid: groupId, ver, link, name: '', count: 0 })
  if (what !== 'preview') return
  console.info(`${who.name} comes by card to the ${link ? 'privacy' : 'group'}`)
  await model.move(groupId, who.did, true, async () => {
    await enterBy(card, desk)
    // Where the store fails, whoever has not heard of their removal is led into the chat that they have.
    const { gk, privacy } = groupsOf(desk).services
    const own = link ? await gk.getGk(who.did, groupId) : undefined
    if (own) expect(await privacy.amIStillMember(groupId, own)).toBe(true)
  })
}
