/*
 * Merges what the features expose into one object, handing each the same world. The results are
 * spread in order, so their names must differ: a later one would silently replace an earlier one
 * of the same name.
 */
import { exposeAccounts } from './accounts/client.ts'
import { exposeApplication } from './application/client.ts'
import { exposeChat } from './chat/client.ts'
import type { BridgeWorld } from './clients/world.ts'
import { exposeContacts } from './contacts/client.ts'
import { exposeConversations } from './conversations/client.ts'
import { exposeGroups } from './groups/client.ts'
import { exposeLogin } from './login/client.ts'
import { exposeChatFiles } from './media/client.ts'
import { exposeProfile } from './profile/client.ts'
import { exposeWindow } from './window/client.ts'

/** What the bridge script puts into the page's world, each under its name: a line for each feature. */
export const exposeFeatures = (world: BridgeWorld) => ({
  ...exposeApplication(world),
  ...exposeWindow(world),
  ...exposeLogin(world),
  ...exposeAccounts(world),
  ...exposeProfile(world),
  ...exposeConversations(world),
  ...exposeChat(world),
  ...exposeChatFiles(world),
  ...exposeContacts(world),
  ...exposeGroups(world),
})

/**
 * Derived from the function, so a feature added above reaches the page's types without a second
 * list.
 */
export type ExposedFeatures = ReturnType<typeof exposeFeatures>
