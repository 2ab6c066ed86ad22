// Builds the program as it is run and shipped, into `out`.
import { missingPictures } from './build/pictures.ts'
import { buildProgram } from './build/program.ts'

await buildProgram('out')
const missing = missingPictures()
if (missing.length > 0)
  console.log(`${missing.length} pictures of the pages are still to be drawn.`)
