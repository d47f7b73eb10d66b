/*
 * Decides whether a pack's contents match the signature that came with it. `checkPack` first reads
 * through the whole zip, so a pack that may not be unpacked throws before any verdict, and then
 * hands over to `verifyPackSignature`. That method hashes the contents, checks the RSA signature
 * over the hash and turns its own failures into a verdict.
 */
import { constants, createPublicKey, verify } from 'node:crypto';
import { readZip } from '#core/base';
import { errorCode } from '#shared/lib/errors';
import { textOf } from '#shared/lib/fields';
import { shouldIgnoreZipEntry } from '#shared/skills/gallery';
import type { PackSignature } from '../gallery/pages.ts';
import { computeZipContentHash } from './digests.ts';

export type PackSignatureVerdict = 'verified' | 'no-signature' | 'mismatch';

/** Never rejects. A signature without its key, or the reverse, is a mismatch. */
export async function verifyPackSignature(
  zip: string | Buffer,
  info: Partial<PackSignature>,
): Promise<PackSignatureVerdict> {
  const signature = textOf(info.signature);
  const pubKey = textOf(info.pubKey);
  if (!signature && !pubKey) return 'no-signature';
  if (!signature || !pubKey) return 'mismatch';
  try {
    const hash = await computeZipContentHash(zip);
    const key = createPublicKey({ key: Buffer.from(pubKey, 'base64'), format: 'der', type: 'spki' });
    // The salt length isn't known beforehand. The first try expects a salt as long as the SHA-256
    // digest, 32 bytes, and the second lets the verifier work the length out from the signature.
    const holds = (saltLength: number) =>
      verify(
        'sha256',
        Buffer.from(hash),
        { key, padding: constants.RSA_PKCS1_PSS_PADDING, saltLength },
        Buffer.from(signature, 'base64'),
      );
    // An empty hash ends as a mismatch without a look at the signature.
    return hash && [constants.RSA_PSS_SALTLEN_DIGEST, constants.RSA_PSS_SALTLEN_AUTO].some(holds)
      ? 'verified'
      : 'mismatch';
  } catch {
    return 'mismatch';
  }
}

/** Like `verifyPackSignature`, but throws for a pack that is unsafe to unpack, so that the user sees the real reason. */
export async function checkPack(
  file: string,
  { signature, signaturePubKey }: { signature?: string; signaturePubKey?: string },
): Promise<PackSignatureVerdict> {
  // The callback does nothing, because the read is done for its errors alone. `ZIP_INVALID` is
  // dropped here and left to the verdict below.
  await readZip(file, async () => {}, { ignore: shouldIgnoreZipEntry }).catch((error: unknown) => {
    if (errorCode(error) !== 'ZIP_INVALID') throw error;
  });
  return verifyPackSignature(file, { signature, pubKey: signaturePubKey });
}
