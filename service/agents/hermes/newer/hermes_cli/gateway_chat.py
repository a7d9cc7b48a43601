import sys

import gateway


def submit(places, session_id, message):
    try:
        return gateway.ask(places, {"message": message, "resume": session_id})
    except ValueError:
        # The gateway has gone silent, and may have gone on.
        sys.exit(3)
