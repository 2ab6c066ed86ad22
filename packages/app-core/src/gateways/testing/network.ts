/*
 * Starts a service network for one test and, if it has its own authority, lets this process accept
 * its certificates until the test ends.
 */
import { getCACertificates, setDefaultCACertificates } from 'node:tls'
import { type NetworkOptions, startServiceNetwork } from '@quorl/dev-network'
import { onTestFinished } from 'vitest'

/** A service network that lives as long as the test. */
export async function testNetwork(options?: NetworkOptions) {
  const net = await startServiceNetwork(options)
  onTestFinished(net.close)
  if (net.authority) {
    const trusted = getCACertificates('default')
    setDefaultCACertificates([...trusted, net.authority])
    onTestFinished(() => setDefaultCACertificates(trusted))
  }
  return net
}
