import { mkdirSync, readFileSync, readlinkSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'

const BLOCKED = 2
const NO_DOWNLOADS = 3

/** No page of the program needs any of these, and none is ever asked for. */
const PERMISSIONS = [
  'automatic_downloads',
  'bluetooth_guard',
  'bluetooth_scanning',
  'clipboard',
  'geolocation',
  'hid_guard',
  'idle_detection',
  'local_fonts',
  'media_stream_camera',
  'media_stream_mic',
  'midi_sysex',
  'notifications',
  'popups',
  'sensors',
  'serial_guard',
  'usb_guard',
  'window_placement',
]

const PREFERENCES = {
  autofill: { credit_card_enabled: false, profile_enabled: false },
  browser: { custom_chrome_frame: false },
  credentials_enable_service: false,
  download_restrictions: NO_DOWNLOADS,
  hardware: { screen_capture_enabled: false },
  profile: {
    default_content_setting_values: Object.fromEntries(
      PERMISSIONS.map((permission) => [permission, BLOCKED]),
    ),
  },
}

/** An engine that outlived its program would take over the window of the next. */
function endOrphan(directory: string): void {
  const lock = join(directory, 'SingletonLock')
  try {
    const pid = Number(/-(\d+)$/.exec(readlinkSync(lock))?.[1])
    if (readFileSync(`/proc/${pid}/cmdline`, 'utf8').includes(directory)) {
      process.kill(pid, 'SIGKILL')
    }
  } catch {
    // No lock, or nobody behind it.
  }
  rmSync(lock, { force: true })
}

/**
 * A crash report holds a piece of the page's memory, messages included. The engine has no switch
 * that keeps it from writing them, so it gets a place for them where new ones can't be made.
 */
function prepareCrashReports(directory: string): string {
  const reports = join(directory, 'crash-reports')
  mkdirSync(reports, { recursive: true })
  mkdirSync(join(reports, 'new'), { recursive: true, mode: 0o500 })
  return reports
}

export interface EngineProfile {
  /** The empty page that the window starts with: a file, so that the next can keep its process. */
  readonly blankUrl: string
  readonly crashReports: string
}

/** The caller holds the program's own lock, so nobody else uses the directory. */
export function prepareProfile(directory: string): EngineProfile {
  mkdirSync(join(directory, 'Default'), { recursive: true, mode: 0o700 })
  endOrphan(directory)
  writeFileSync(join(directory, 'Default/Preferences'), JSON.stringify(PREFERENCES))
  const blank = join(directory, 'blank.html')
  writeFileSync(blank, '')
  return { blankUrl: pathToFileURL(blank).href, crashReports: prepareCrashReports(directory) }
}
