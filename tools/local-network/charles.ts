// Charles lives on the local network, where one may look him up. He counts.
import { answerAsCharles } from './answers.ts'
import { openResident, tell } from './resident.ts'

const charles = await openResident()
charles.answerWith(answerAsCharles(charles))
tell({ event: 'ready' })
