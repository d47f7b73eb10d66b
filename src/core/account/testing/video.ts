import { EncodedPacket, EncodedVideoPacketSource, FilePathTarget, Mp4OutputFormat, Output } from 'mediabunny';

/** Writes 10 frames per second with one keyframe per second. Each frame contains the number of its second. */
export async function writeTestVideo(path: string, seconds: number): Promise<string> {
  const source = new EncodedVideoPacketSource('vp8');
  const output = new Output({ format: new Mp4OutputFormat(), target: new FilePathTarget(path) });
  output.addVideoTrack(source);
  await output.start();
  for (let frame = 0; frame < seconds * 10; frame += 1) {
    const picture = new TextEncoder().encode(`<second ${Math.floor(frame / 10)}>`);
    const packet = new EncodedPacket(picture, frame % 10 === 0 ? 'key' : 'delta', frame / 10, 0.1);
    await source.add(packet, { decoderConfig: { codec: 'vp8', codedWidth: 64, codedHeight: 64 } });
  }
  await output.finalize();
  return path;
}
