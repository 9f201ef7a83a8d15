/** For an effect: passes the response on, unless the effect is over by then. */
export function showResponse<Value>(
  request: Promise<Value>,
  show: (response: Value) => void,
  onFailure: (error: unknown) => void = () => {},
): () => void {
  let isAwaited = true;
  request.then(
    (response) => isAwaited && show(response),
    (error) => isAwaited && onFailure(error),
  );
  return () => {
    isAwaited = false;
  };
}
