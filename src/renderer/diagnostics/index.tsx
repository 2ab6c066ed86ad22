/*
 * Starts the self-check page: gets the bridge, builds the control on it and mounts the page.
 * Without a bridge it stops with an error before anything is drawn.
 */
import { desktopGlobals } from '../../bridge/index.ts'
import { mountRenderer } from '../start/mount.tsx'
import { createFoundationCheck } from './foundation-check.ts'
import { FoundationCheck } from './foundation-check.tsx'

const bridge = desktopGlobals()
if (!bridge) throw new Error('ERR_DESKTOP_PRELOAD_UNAVAILABLE')

const control = createFoundationCheck(bridge.desktopApp)
// close does not use this, so it can be passed on bare.
addEventListener('pagehide', control.close, { capture: true, once: true })
mountRenderer(<FoundationCheck control={control} runtime={bridge.desktopRuntime} />)
