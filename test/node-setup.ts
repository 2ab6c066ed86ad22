import { afterAll, expect } from 'vitest'
import { coreConfig } from '../packages/app-core/src/lib/active-core.ts'

// Files share a process, which has one active core: a file that leaves its own disturbs the next.
afterAll(() => expect(coreConfig, 'a core still runs').toThrow('ERR_CORE_NOT_STARTED'))
