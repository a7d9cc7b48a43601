import atexit
import sys

from places import own_places


def hold(session_id):
    """Until this process ends no other one gets into the session."""
    mark = own_places().open_sessions / session_id
    mark.parent.mkdir(exist_ok=True)
    try:
        mark.touch(exist_ok=False)
    except FileExistsError:
        sys.exit("That session is open elsewhere.")
    atexit.register(mark.unlink)


def active_session_registry_snapshot():
    return [{"session_id": mark.name} for mark in own_places().open_sessions.glob("*")]
