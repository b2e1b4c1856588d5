/** Shows that module workers run under the desktop's content policy. */
self.onmessage = ({ data }) => self.postMessage(Number(data) + 1);
