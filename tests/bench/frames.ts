/** Page script that records the longest gap between frames, in milliseconds, in `longestFrame`. */
export const RECORD_FRAMES = `
  var longestFrame = 0;
  requestAnimationFrame((first) => {
    let last = first;
    requestAnimationFrame(function next(now) {
      longestFrame = Math.max(longestFrame, now - last);
      last = now;
      requestAnimationFrame(next);
    });
  });
`;
