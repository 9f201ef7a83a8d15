/** For an effect: passes the response on, unless the effect is over by then. Failures are ignored. */
export function showResponse<Value>(request: Promise<Value>, show: (response: Value) => void): () => void {
  let isAwaited = true;
  request.then(
    (response) => isAwaited && show(response),
    () => {},
  );
  return () => {
    isAwaited = false;
  };
}
