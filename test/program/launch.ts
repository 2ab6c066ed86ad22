import { onTestFinished } from 'vitest'
import { createDesktop } from './desktop.ts'

/** A desktop for one test. */
export const openDesktop = () => createDesktop(onTestFinished)
