/** Keeps the time in milliseconds between the two frames that lay farthest apart in the page's `longestFrame`. */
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
