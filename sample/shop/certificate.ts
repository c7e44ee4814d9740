/*
 * Builds a self-signed certificate by nesting DER values, each made of a tag, a length and a body.
 * The inner content is assembled first, then signed with the new private key, and both are wrapped
 * together and written as PEM.
 */
import { createHash, generateKeyPairSync, randomBytes, sign } from 'node:crypto'

// The few pieces of DER that a certificate is made of.
function der(tag: number, ...parts: (Buffer | number[])[]) {
  const body = Buffer.concat(parts.map((part) => Buffer.from(part)))
  // Bodies below 128 bytes have a single length byte; 200 is written as 0x81, 200 and 300 as 0x82,
  // 1, 44. Two length bytes reach up to 65,535.
  const long = body.length < 256 ? [0x81] : [0x82, body.length >> 8]
  return Buffer.concat([Buffer.from([tag, ...(body.length < 128 ? [] : long), body.length & 255]), body])
}
const sequence = (...parts: (Buffer | number[])[]) => der(0x30, ...parts)
const text = (value: string) => der(0x0c, [...Buffer.from(value)])
const time = (ms: number) =>
  der(0x17, [...Buffer.from(`${new Date(ms).toISOString().replace(/\D/g, '').slice(2, 14)}Z`)])
const COMMON_NAME = der(0x06, [0x55, 0x04, 0x03])
const SUBJECT_ALTERNATIVE_NAME = der(0x06, [0x55, 0x1d, 0x11])
const ECDSA_SHA256 = sequence(der(0x06, [0x2a, 0x86, 0x48, 0xce, 0x3d, 0x04, 0x03, 0x02]))

/** Makes a key and a certificate for 127.0.0.1 and localhost that last for this run of the server. */
export function createLoopbackCertificate(now = Date.now()) {
  const { privateKey, publicKey } = generateKeyPairSync('ec', { namedCurve: 'P-256' })
  const keyInfo = publicKey.export({ type: 'spki', format: 'der' })
  // Used as both issuer and subject, which is what makes the certificate self-signed.
  const name = sequence(der(0x31, sequence(COMMON_NAME, text('Wrenfield sample'))))
  const hosts = sequence(der(0x82, [...Buffer.from('localhost')]), der(0x87, [127, 0, 0, 1]))
  // The leading 1 keeps the serial number positive. Validity starts a day early, so a clock
  // slightly behind accepts it too.
  const content = sequence(
    der(0xa0, der(0x02, [2])),
    der(0x02, [1, ...randomBytes(15)]),
    ECDSA_SHA256,
    name,
    sequence(time(now - 86_400_000), time(now + 365 * 86_400_000)),
    name,
    keyInfo,
    der(0xa3, sequence(sequence(SUBJECT_ALTERNATIVE_NAME, der(0x04, hosts)))),
  )
  // The algorithm here must equal the one inside the content. The leading 0 says that the bit
  // string has no unused bits.
  const certificate = sequence(content, ECDSA_SHA256, der(0x03, [0], sign('sha256', content, privateKey)))
  const lines = certificate.toString('base64').replace(/.{1,64}/g, '$&\n')
  return {
    key: privateKey.export({ type: 'pkcs8', format: 'pem' }) as string,
    cert: `-----BEGIN CERTIFICATE-----\n${lines}-----END CERTIFICATE-----\n`,
    /** What Chromium's --ignore-certificate-errors-spki-list takes, to trust this one key. */
    fingerprint: createHash('sha256').update(keyInfo).digest('base64'),
  }
}
