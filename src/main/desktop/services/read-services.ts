import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import {
  AppCoreError,
  asRecord,
  BUILT_IN_SERVICES,
  type JsonRecord,
  messageOf,
  type ServicesConfig,
} from '@quorl/app-core/lib'

/** What a file need not name and gets no default here: only provider and wallet logins read them. */
type OptionalKey = 'appleAvailable' | 'networkEnv' | 'thresholdMeta' | 'thresholdNodes'

export type DesktopServices = Omit<ServicesConfig, OptionalKey> &
  Partial<Pick<ServicesConfig, OptionalKey>>

const DEFAULTS = {
  proverBaseUrl: '',
  nameBaseUrl: '',
  thresholdSrvName: null,
  storeSwarm0Url: '',
  storeSwarm1Url: '',
}

/** What every file has to name. */
export type Relays = Pick<DesktopServices, 'relaySeedUrl' | 'relayPeer' | 'relayRestUrls'>

/** The other keys are not examined: a wrong value shows where it is used. */
function namesRelays(file: JsonRecord): file is JsonRecord & Relays {
  const { relaySeedUrl, relayPeer, relayRestUrls } = file
  return (
    typeof relaySeedUrl === 'string' &&
    typeof relayPeer === 'string' &&
    Array.isArray(relayRestUrls) &&
    relayRestUrls.every((url) => typeof url === 'string')
  )
}

export function parseServices(text: string, path: string): DesktopServices {
  const fail = (reason: string) =>
    new AppCoreError('ERR_DESKTOP_SERVICES_CONFIG', `${path}: ${reason}`)
  let file: JsonRecord
  try {
    file = asRecord(JSON.parse(text))
  } catch (error) {
    throw fail(messageOf(error))
  }
  if (!namesRelays(file)) {
    throw fail('relaySeedUrl and relayPeer have to be texts, and relayRestUrls a list of texts')
  }
  return { ...DEFAULTS, ...file }
}

/** Nothing where there is no such file. */
async function readServices(path: string): Promise<DesktopServices | undefined> {
  try {
    return parseServices(await readFile(path, 'utf8'), path)
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error
    return undefined
  }
}

/**
 * The service network that the program belongs to: the one that the profile's file names, or else
 * the build's own, which a release has in the program's folder. Where the environment names a file,
 * it is that one or none.
 */
export async function readDesktopServices(
  profile: string,
  program: string,
): Promise<DesktopServices | undefined> {
  const named = process.env.QUORL_SERVICES_FILE
  if (named) return readServices(named)
  const own = await readServices(join(profile, 'services.json'))
  return own ?? (await readServices(join(program, 'services.json'))) ?? BUILT_IN_SERVICES
}
