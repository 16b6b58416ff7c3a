/// Returned by a service that sends the browser on.
export class Redirect {
  constructor(location) {
    this.location = String(location);
  }
}
