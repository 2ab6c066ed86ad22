import { cleanup } from '@testing-library/react'
import { afterEach } from 'vitest'

afterEach(cleanup)

// The page's engine has it, the tests' stand-in not yet.
HTMLElement.prototype.showPopover ??= () => {}
